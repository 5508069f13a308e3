-- The twins of those in amounts.cases, with doubles for decimals.

local function round2(x) return math.floor(x * 100 + 0.5) / 100 end

function invoice(n)
    local total = 0.0
    for i = 1, n do
        local price = 9.99 + i % 50
        local quantity = i % 7 + 1
        local amount = price * quantity
        if amount > 100 then
            local discount = round2(amount * 0.05)
            amount = amount - discount
        end
        local tax = round2(amount * 0.19)
        local net = amount + tax
        total = total + net
    end
    return math.floor(total)
end

function loan(n)
    local months, yearly = 0, 0.045
    for i = 1, n do
        local rest, payment = 10000.0 + i % 1000, 450.5
        while rest > 0 do
            local interest = round2(rest * yearly / 12)
            rest = rest + interest - payment
            months = months + 1
        end
    end
    return months
end

local function add_tax(net) local tax = round2(net * 0.19); return tax, net + tax end
local function discount(amount, grade)
    if grade == 1 then return amount * 0.95
    elseif grade == 2 or grade == 3 then return amount * 0.9
    elseif amount > 1000 then return amount - 25 end
    return amount
end
function orders(n)
    local amounts, total, highest, lowest = {}, 0, 0, 0
    for i = 1, 20 do amounts[i] = i * 12.35 end
    for k = 1, n do
        highest, lowest, total = 0, 999999, 0
        for i = 1, #amounts do
            local tax, gross = add_tax(discount(amounts[i], i % 5))
            total = total + gross
            highest = math.max(highest, gross)
            if gross < lowest then lowest = gross end
        end
    end
    return math.floor(total) + math.floor(highest) + math.floor(lowest)
end

local Account = {}
Account.__index = Account
function Account:withdraw(amount)
    if self.locked or amount > self.balance then return false end
    self.balance = self.balance - amount
    return true
end
function Account:deposit(amount)
    self.balance = self.balance + amount
    if self.balance > 5000 then self.status = 2 end
end
function Account:get_balance() return self.balance end
function Account:get_status() return self.status end
function Account:is_open() return not self.locked end
function accounts(n)
    local a, refused, status = setmetatable({balance = 0.0, status = 0, locked = false}, Account), 0, 0
    for i = 1, n do
        a:deposit(i % 100 + 0.5)
        if not a:withdraw(i * 7 % 100) then refused = refused + 1 end
        if a:is_open() and a:get_status() == 2 then status = status + 1 end
        if status > 1000 then status = 0 end
    end
    return refused + status + math.floor(a:get_balance())
end

local Vector = {}
Vector.__index = Vector
function Vector.new() return setmetatable({x = 0, y = 0}, Vector) end
function Vector:plus(other)
    local result = Vector.new()
    result.x = self.x + other.x
    result.y = self.y + other.y
    return result
end
function vectors(n)
    local position, pace = Vector.new(), Vector.new()
    pace.x = 1; pace.y = 2
    for i = 1, n do position = position:plus(pace) end
    return position.x + position.y
end

local List = {}
List.__index = List
function List:push(value)
    local node = {value = value}
    if self.tail then self.tail.next_node = node else self.head = node end
    self.tail = node
    self.count = self.count + 1
end
function List:sum()
    local total, node = 0, self.head
    while node do total = total + node.value; node = node.next_node end
    return total
end
function list(n)
    local total = 0
    for i = 1, n do
        local l = setmetatable({count = 0}, List)
        for k = 1, 50 do l:push(k) end
        total = (total + l:sum()) % 1000003
    end
    return total
end

function longs(n)
    local hash, total = 5381, 0
    for i = 1, n do
        hash = (hash * 33 + i) % 4294967296
        if hash > 1000000 then total = total + hash end
    end
    return total % 1000003
end
