global type n_stock from nonvisualobject
end type

type variables
privatewrite long apples = 10
end variables

// The customer's object stays with him; this calls it through a proxy.
public function dec buy (long count, n_customer customer);
if count > apples then
    customer.hear("Only " + String(apples) + " apples are left.")
    return 0
end if
apples -= count
return count * 0.35
end function
