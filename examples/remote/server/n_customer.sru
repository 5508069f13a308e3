// What the server needs to know of a customer's object.
global type n_customer from nonvisualobject
end type

forward prototypes
public subroutine hear (string news)
end prototypes
