// Traces a small computation, and shows where its time went.
global type profile from application
end type

private function boolean is_prime (long n);
long divisor

for divisor = 2 to Sqrt(n)
    if Mod(n, divisor) = 0 then return false
next
return n > 1
end function

private function long fibonacci (long n);
if n < 2 then return n
return fibonacci(n - 1) + fibonacci(n - 2)
end function

private function long compute ();
long n, total

for n = 1 to 2000
    if is_prime(n) then total += n
next
return total + fibonacci(18)
end function

event open;
constant string TRACE_FILE = "profile.trace"
n_report report
long result

TraceOpen(TRACE_FILE, clock!)
TraceEnableActivity(actprofile!)
TraceEnableActivity(actline!)
TraceBegin("computation")
result = compute()
TraceClose()

print("The result is " + String(result))
report.show(TRACE_FILE)
FileDelete(TRACE_FILE)
end event
