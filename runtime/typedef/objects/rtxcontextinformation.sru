// What the window ActiveX control tells about itself.
forward
global type rtxcontextinformation from contextinformation
end type
end forward

global type rtxcontextinformation from contextinformation
end type
global rtxcontextinformation rtxcontextinformation

type variables
boolean issecuremode
end variables

forward prototypes
public function integer getname (ref string name)
public function integer getshortname (ref string shortname)
end prototypes

public function integer getname (ref string name);
name = "Korvex Window ActiveX"
if issecuremode then name += " Secure"
return 1
end function

public function integer getshortname (ref string shortname);
shortname = "KXRX70"
if issecuremode then shortname = "KXRXS70"
return 1
end function
