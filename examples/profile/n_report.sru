// Prints the routines and the lines of a trace that took the most time themselves.
global type n_report from nonvisualobject autoinstantiate
end type

type variables
private string rows[]
private dec costs[]
end variables

private function string column (string text, long width);
return Right(Space(width) + text, width)
end function

private subroutine add (dec seconds, long hits, string name);
long last

last = UpperBound(rows) + 1
costs[last] = seconds
rows[last] = column(String(seconds * 1000, "0.000"), 9) + column(String(hits, "#,##0"), 9) + "  " + name
end subroutine

// Prints the costliest rows, and forgets them all.
private subroutine print_best (string heading, long count);
string no_rows[]
dec no_costs[]
long shown, i, best

print("")
print("  self ms     hits  " + heading)
for shown = 1 to Min(count, UpperBound(rows))
    best = 1
    for i = 2 to UpperBound(rows)
        if costs[i] > costs[best] then best = i
    next
    print(rows[best])
    costs[best] = -1
next
rows = no_rows
costs = no_costs
end subroutine

public subroutine show (string trace_file);
profiling model
profileroutine routines[]
profileline lines[]
long i, j

model = create profiling
model.SetTraceFileName(trace_file)
if model.BuildModel() <> success! then
    print("The trace can't be read")
    return
end if
print(String(model.numberofactivities, "#,##0") + " activities were recorded")

model.RoutineList(routines)
for i = 1 to UpperBound(routines)
    add(routines[i].absoluteselftime, routines[i].hitcount, routines[i].name)
next
print_best("routine", 4)

for i = 1 to UpperBound(routines)
    routines[i].LineList(lines)
    for j = 1 to UpperBound(lines)
        if lines[j].linenumber = 0 then continue
        add(lines[j].absoluteselftime, lines[j].hitcount, String(lines[j].linenumber) + " of " + routines[i].name)
    next
next
print_best("line", 5)
end subroutine
