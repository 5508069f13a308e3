// Two sessions that call each other: a sieve works on a thread of its own and reports to the main one.
global type primes from application
end type

event open;
n_sieve sieve
n_reporter reporter

SharedObjectRegister("n_sieve", "sieve")
SharedObjectGet("sieve", sieve)
reporter = create n_reporter

// This call waits for its result, and serves the sieve's calls back meanwhile.
print(String(sieve.list(20, reporter)) + " primes up to 20")

// This one is posted: both sessions go on, and the news arrives when the main one yields.
sieve.post count(1000000, reporter)
print("Counting ...")
do until reporter.finished
    if not Yield() then Sleep(0)
loop

SharedObjectUnregister("sieve")
end event
