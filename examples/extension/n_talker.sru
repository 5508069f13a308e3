global type n_talker from n_tally
end type

event discovered;
print("new: " + word)
end event
