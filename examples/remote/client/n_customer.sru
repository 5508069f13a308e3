global type n_customer from nonvisualobject
end type

public subroutine hear (string news);
print("The server says: " + news)
end subroutine
