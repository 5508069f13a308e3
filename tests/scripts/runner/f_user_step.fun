global type f_user_step from function_object
end type

global subroutine f_user_step ();
n_user user
user.take_step()
end subroutine
