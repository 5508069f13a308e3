// What a client needs to know of the server's object.
global type n_stock from nonvisualobject
end type

type variables
long apples
end variables

forward prototypes
public function dec buy (long count, n_customer customer)
end prototypes
