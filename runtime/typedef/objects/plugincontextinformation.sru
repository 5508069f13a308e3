// What the window plug-in tells about itself.
forward
global type plugincontextinformation from contextinformation
end type
end forward

global type plugincontextinformation from contextinformation
end type
global plugincontextinformation plugincontextinformation

type variables
boolean issecuremode
end variables

forward prototypes
public function integer getname (ref string name)
public function integer getshortname (ref string shortname)
end prototypes

public function integer getname (ref string name);
name = "Korvex Window Plug-in"
if issecuremode then name += " Secure"
return 1
end function

public function integer getshortname (ref string shortname);
shortname = "KXWinPlugin"
if issecuremode then shortname = "KXWinPluginScr"
return 1
end function
