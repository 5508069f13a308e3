// The module tally.cpp implements this class. docs/extensions.md tells how to build it.
global type n_tally from nonvisualobject native "./tally.so"
event discovered(string word)
end type

forward prototypes
public function long add(readonly string word)
end prototypes
