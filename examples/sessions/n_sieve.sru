// Finds prime numbers. It lives in a session of its own; the reporter it is given stays in the caller's.
global type n_sieve from nonvisualobject
end type

private subroutine sift (long limit, ref long found[]);
boolean struck[]
long n, multiple

struck[limit] = false
for n = 2 to limit
    if struck[n] then continue
    found[UpperBound(found) + 1] = n
    for multiple = 2 * n to limit step n
        struck[multiple] = true
    next
next
end subroutine

public function long list (long limit, n_reporter reporter);
long found[], i

sift(limit, found)
for i = 1 to UpperBound(found)
    reporter.show(found[i])
next
return UpperBound(found)
end function

public subroutine count (long limit, n_reporter reporter);
long found[]

sift(limit, found)
reporter.post finish(limit, UpperBound(found))
end subroutine
