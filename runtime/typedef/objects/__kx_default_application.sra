// The application of a runtime whose host names none.
forward
global type __kx_default_application from application
end type
end forward

global variables
transaction sqlca
dynamicdescriptionarea sqlda
dynamicstagingarea sqlsa
error error
message message
end variables

global type __kx_default_application from application
end type
global __kx_default_application __kx_default_application

on __kx_default_application.create
appname = "__kx_default_application"
message = create message
sqlca = create transaction
sqlda = create dynamicdescriptionarea
sqlsa = create dynamicstagingarea
error = create error
end on

on __kx_default_application.destroy
destroy sqlca
destroy sqlda
destroy sqlsa
destroy error
destroy message
end on
