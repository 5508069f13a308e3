// The keywords that a page gives the plug-in; what they lack is asked of the environment.
forward
global type plugincontextkeyword from contextkeyword
end type
end forward

global type plugincontextkeyword from contextkeyword
end type
global plugincontextkeyword plugincontextkeyword

type variables
string snames[]
string svalues[]
end variables

forward prototypes
public function integer getcontextkeywords (string name, ref string values[])
end prototypes

public function integer getcontextkeywords (string name, ref string values[]);
long i, hits
string value
for i = 1 to UpperBound(snames)
	if Lower(name) = Lower(snames[i]) then
		hits++
		SetNull(value)
		if i <= UpperBound(svalues) then value = svalues[i]
		values[hits] = value
	end if
next
if hits > 0 then return 1
if super::getcontextkeywords(name, values) <> -1 then return 1
return -1
end function
