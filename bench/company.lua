-- The twins of those in company.cases, with whole cents for decimals.

local function pack(number)
    local packed = {number = number, customer = "customer " .. number % 100, parcels = {}}
    for i = 1, 3 do packed.parcels[i] = {article = "article", quantity = number % 5 + i, weight = i * 0.5} end
    return packed
end
local function copied(packed)
    local copy = {number = packed.number, customer = packed.customer, parcels = {}}
    for i, parcel in ipairs(packed.parcels) do
        copy.parcels[i] = {article = parcel.article, quantity = parcel.quantity, weight = parcel.weight}
    end
    return copy
end
local function weight(packed)
    local total = 0.0
    for i = 1, #packed.parcels do
        total = total + packed.parcels[i].weight * packed.parcels[i].quantity
    end
    return total
end
function deliveries(n)
    local waiting, total = {}, 0.0
    for i = 1, n do
        local place = i % 50 + 1
        waiting[place] = pack(i)
        local sent = copied(waiting[place])
        sent.parcels[2].quantity = sent.parcels[2].quantity + 1
        total = total + weight(sent)
    end
    return math.tointeger(total // 1) % 1000003
end

local function halves_up(a, b) return (a + b // 2) // b end
function wages(n)
    local paid = 0
    for i = 1, n do
        local hourly = 1250 + i % 20 * 100
        local hours = 30 + i % 15
        local wage = hourly * hours
        local bonus = 0
        if hours > 40 then bonus = halves_up((hours - 40) * hourly, 2) end
        local rate = 1500
        if wage + bonus > 100000 then rate = 2125 end
        local tax = halves_up((wage + bonus) * rate, 10000)
        paid = paid + wage + bonus - tax
    end
    return paid // 100 % 1000003
end

local function read_amount(text)
    local amount = tonumber(text)
    if not amount then error({message = "not a number: " .. text}) end
    return amount
end
function imports(n)
    local fields, total, refused = {"120", "75", "n/a", "310"}, 0, 0
    for i = 1, n do
        local is_done, result = pcall(read_amount, fields[i % 4 + 1])
        if is_done then total = (total + result) % 1000003 else refused = refused + #result.message end
    end
    return total + refused
end

local Employee = {}
Employee.__index = Employee
function Employee:raise_by(amount) self.salary = self.salary + amount end
function Employee:rank()
    if self.chief then return self.chief:rank() + 1 end
    return 1
end
local function hire(name, salary) return setmetatable({name = name, salary = salary}, Employee) end
function staff(n)
    local total, all = 0, {}
    for pass = 1, n do
        for i = 1, 100 do
            all[i] = hire("employee", 1000 + i)
            if i > 1 then all[i].chief = all[i // 2] end
        end
        for i = 1, #all do
            local one = all[i]
            if one.name == "employee" and one.salary < 1050 then one:raise_by(25) end
            total = total + one.salary + one:rank()
        end
        all[100].chief = hire("agent", pass)
        total = (total + all[100].chief.salary) % 1000003
    end
    return total
end

local Round = {}
Round.__index = Round
function Round:scale(factor, most) self.radius = math.min(self.radius * factor, most) end
function Round:area() return self.radius * self.radius * 3 end
function Round:title(prefix) return prefix .. "round" end
local Square = {}
Square.__index = Square
function Square:scale(factor, most) self.side = math.min(math.ceil(self.side * factor), most) end
function Square:area() return self.side * self.side end
function Square:title(prefix) return prefix .. "square" end
function tools(n)
    local all, factors, titles, total, length = {}, {2, 0.5, 1.25}, {"a ", "the "}, 0, 0
    for i = 1, 10 do
        all[i] = i % 2 == 0 and setmetatable({radius = 1.0}, Round) or setmetatable({side = 2}, Square)
    end
    for i = 1, n do
        local one = all[i % 10 + 1]
        one:scale(factors[i % 3 + 1], 100)
        total = (total + one:area()) % 1000003
        length = length + #one:title(titles[i % 2 + 1])
    end
    return math.tointeger((total + 0.0) // 1) + length
end

function labels(n)
    local kinds, town = {"letter", "parcel", "pallet", "express", "return", "other"}, "Rotterdam"
    local total, price = 0, 0
    for i = 1, n do
        local kind = kinds[i % 6 + 1]
        if kind == "letter" then price = 1
        elseif kind == "parcel" or kind == "packet" then price = 5
        elseif kind == "pallet" then price = 80
        elseif kind == "express" then price = 25
        elseif kind == "return" then price = 0
        else price = 10 end
        local label = kind .. " to " .. town .. " for " .. price
        total = total + #label
    end
    return total
end
