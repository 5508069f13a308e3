global type n_overdrawn from exception
dec{2} missing
end type
