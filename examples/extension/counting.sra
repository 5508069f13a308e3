global type counting from application
end type

event open;
n_talker tally
string nothing

tally = create n_talker
tally.add("to")
tally.add("be")
print("to: " + String(tally.add("to")))

SetNull(nothing)
try
    tally.add(nothing)
catch (KXXRuntimeError refusal)
    print(refusal.routinename + " has refused a null")
end try
end event
