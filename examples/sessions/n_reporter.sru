// Tells what the sieve has found.
global type n_reporter from nonvisualobject
end type

type variables
privatewrite boolean finished
end variables

public subroutine show (long prime);
print(String(prime) + " is prime")
end subroutine

public subroutine finish (long limit, long count);
print(String(count, "#,##0") + " primes up to " + String(limit, "#,##0"))
finished = true
end subroutine
