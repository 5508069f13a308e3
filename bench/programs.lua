-- The twins of the programs in programs.cases. Lua has no decimals, so the interest table has none.

function empty_loop(n)
    for i = 1, n do end
    return n + 1
end

function long_arithmetic(n)
    local total = 0
    for i = 1, n do total = (total * 31 + i) % 1000003 end
    return total
end

function sieve(n)
    local is_prime, primes = {}, 0
    for i = 1, n do is_prime[i] = true end
    for i = 2, n do
        if is_prime[i] then
            primes = primes + 1
            for j = i + i, n, i do is_prime[j] = false end
        end
    end
    return primes
end

function fib_function(n)
    if n < 2 then return n end
    return fib_function(n - 1) + fib_function(n - 2)
end

local Subject = {}
Subject.__index = Subject
function Subject.new() return setmetatable({count = 0, secret = 3}, Subject) end
function Subject:fib(n)
    if n < 2 then return n end
    return self:fib(n - 1) + self:fib(n - 2)
end
function Subject:add(amount) self.secret = self.secret + amount end
function Subject:total() return self.secret end
function Subject:twice(n) return n + n end
function Subject:fail_below(levels)
    if levels == 1 then error(setmetatable({text = ""}, Subject)) end
    return self:fail_below(levels - 1) + 1
end

function fib_method(n) return Subject.new():fib(n) end
fib_event = fib_method

function bodies(n)
    local x, y, z, vx, vy, vz, mass, dt, sqrt = {}, {}, {}, {}, {}, {}, {}, 0.01, math.sqrt
    for i = 1, 5 do
        x[i], y[i], z[i] = i * i + 0.0, 7.0 - i, i * 3 % 5 + 0.0
        vx[i], vy[i], vz[i], mass[i] = 0.0, i / 8, 0.0, i / 4
    end
    for round = 1, n do
        for i = 1, 5 do
            for j = i + 1, 5 do
                local dx, dy, dz = x[i] - x[j], y[i] - y[j], z[i] - z[j]
                local squared = dx * dx + dy * dy + dz * dz + 1.0
                local pull = dt / (squared * sqrt(squared))
                vx[i] = vx[i] - dx * mass[j] * pull
                vy[i] = vy[i] - dy * mass[j] * pull
                vz[i] = vz[i] - dz * mass[j] * pull
                vx[j] = vx[j] + dx * mass[i] * pull
                vy[j] = vy[j] + dy * mass[i] * pull
                vz[j] = vz[j] + dz * mass[i] * pull
            end
        end
        for i = 1, 5 do
            x[i] = x[i] + dt * vx[i]
            y[i] = y[i] + dt * vy[i]
            z[i] = z[i] + dt * vz[i]
        end
    end
    return math.floor(math.abs(x[1] + y[2] + z[3]) * 1000)
end

function mandelbrot(n)
    local total = 0
    for row = 1, n do
        local ci = 2 * row / n - 1
        for column = 1, n do
            local cr, r, i = 2 * column / n - 1.5, 0.0, 0.0
            for round = 1, 50 do
                local rr, ii = r * r, i * i
                if rr + ii > 4.0 then break end
                i = 2.0 * r * i + ci
                r = rr - ii + cr
                total = total + 1
            end
        end
    end
    return total
end

function counter(n)
    local subject = Subject.new()
    for i = 1, n do subject.count = subject.count + 2 end
    return subject.count
end

function getter(n)
    local subject, sum = Subject.new(), 0
    for i = 1, n do
        subject:add(1)
        sum = subject:total() - sum
    end
    return sum
end

-- As Lua's programmers do it: with `..` it would take quadratic time.
function append(n)
    local text, other = {}, {}
    for i = 1, n do
        text[#text + 1] = "item,"
        other[#other + 1] = "it"
        other[#other + 1] = "em;"
    end
    return #table.concat(text) + #table.concat(other)
end

function mid_and_pos(n)
    local text, found = string.rep("item,", n), 0
    local at = string.find(text, ",", 1, true)
    while at do
        if string.sub(text, at - 4, at - 1) == "item" then found = found + 1 end
        at = string.find(text, ",", at + 1, true)
    end
    return found
end

function any_sum(n)
    local values, whole, real_sum = {}, 0, 0.5
    for i = 1, 1000 do values[i] = i end
    for round = 1, n do
        for i = 1, 1000 do
            whole = values[i] - whole
            real_sum = real_sum + values[i]
        end
    end
    return math.floor(whole + real_sum / 1000)
end

function any_sort(n)
    local values, seed, sum, gap = {}, 1, 0, n
    for i = 1, n do
        seed = (seed * 1103 + 12345) % 1000003
        values[i] = seed
    end
    while gap > 1 do
        gap = (gap + 1) // 3
        for i = gap + 1, n do
            local moving, j = values[i], i
            while j > gap do
                if values[j - gap] <= moving then break end
                values[j] = values[j - gap]
                j = j - gap
            end
            values[j] = moving
        end
    end
    for i = 1, n do sum = (sum * 31 + values[i]) % 1000003 end
    return sum
end

function dynamic_call(n)
    local subject, sum = Subject.new(), 0
    for i = 1, n do sum = subject:twice(i) - sum end
    return sum
end

function throw(n)
    local subject, caught = Subject.new(), 0
    for i = 1, n do
        local ok, problem = pcall(subject.fail_below, subject, 3)
        if not ok and getmetatable(problem) == Subject then caught = caught + 1 end
    end
    return caught
end

-- The twins of those in business.cases.

local function next_state(state, action)
    if state == "draft" then
        if action == "submit" then return "submitted" end
    elseif state == "submitted" then
        if action == "approve" then return "approved" end
        if action == "reject" then return "draft" end
    elseif state == "approved" then
        if action == "ship" then return "shipped" end
    elseif state == "shipped" then
        if action == "pay" then return "closed" end
    else
        return "draft"
    end
    return state
end

function states(n)
    local actions = {"submit", "reject", "submit", "approve", "wait", "ship", "pay"}
    local state, closed = "draft", 0
    for i = 1, n do
        state = next_state(state, actions[i % 7 + 1])
        if state == "closed" then closed = closed + 1 end
    end
    return closed
end

local Customer = {}
Customer.__index = Customer
function Customer:set_name(given, family) self.first_name, self.last_name = given, family end
function Customer:set_city(name) self.city = name end
function Customer:full_name() return self.first_name .. " " .. self.last_name end
function Customer:address(salutation)
    local heading = salutation .. " " .. self:full_name()
    if self.city ~= "" then heading = heading .. ", " .. self.city end
    return heading
end

function letters(n)
    local names, cities = {"Ann", "Benjamin", "Chloe", "Dimitri", "Eve"}, {"Osaka", "", "Rotterdam"}
    local customer, total = setmetatable({}, Customer), 0
    for i = 1, n do
        customer:set_name(names[i % 5 + 1], names[i * 3 % 5 + 1])
        customer:set_city(cities[i % 3 + 1])
        total = total + #customer:address("Dear")
    end
    return total
end

function split(n)
    local record, total = "10432;Widget, large;17;2450;Rotterdam;7", 0
    for _ = 1, n do
        local start, column = 1, 0
        repeat
            local stop = record:find(";", start, true) or #record + 1
            local field = record:sub(start, stop - 1)
            column = column + 1
            if column == 2 or column == 5 then total = total + #field
            else total = (total + tonumber(field)) % 1000003 end
            start = stop + 1
        until start > #record
    end
    return total
end

local function sort_people(people, low, high)
    local i, j, pivot = low, high, people[(low + high) // 2].name
    while i <= j do
        while people[i].name < pivot do i = i + 1 end
        while people[j].name > pivot do j = j - 1 end
        if i <= j then
            people[i], people[j] = people[j], people[i]
            i, j = i + 1, j - 1
        end
    end
    if low < j then sort_people(people, low, j) end
    if i < high then sort_people(people, i, high) end
end

function sort_records(n)
    local people, total = {}, 0
    for i = 1, n do people[i] = {name = "name" .. i * 7919 % 100003, age = i % 60 + 18, salary = i * 1.5} end
    sort_people(people, 1, n)
    for i = 1, n do total = (total * 31 + people[i].age) % 1000003 end
    return total
end

local Map = {}
Map.__index = Map
function Map:bucket(name)
    local code = 0
    for i = 1, #name do code = (code * 31 + name:byte(i)) % 4096 end
    return code + 1
end
function Map:find(name)
    local at = self.heads[self:bucket(name)]
    while at > 0 and self.names[at] ~= name do at = self.chain[at] end
    return at
end
function Map:get(name)
    local at = self:find(name)
    if at == 0 then return 0 end
    return self.counts[at]
end
function Map:put(name, count)
    local at = self:find(name)
    if at == 0 then
        at = #self.names + 1
        local head = self:bucket(name)
        self.names[at], self.chain[at], self.heads[head] = name, self.heads[head], at
    end
    self.counts[at] = count
end

function hash_map(n)
    local stock = setmetatable({names = {}, counts = {}, chain = {}, heads = {}}, Map)
    for i = 1, 4096 do stock.heads[i] = 0 end
    for i = 1, n do
        local article = "item" .. i * 37 % 5000
        stock:put(article, stock:get(article) + i % 7)
    end
    return stock:get("item37")
end

local Branch = {}
Branch.__index = Branch
function Branch:add(number)
    if number < self.amount then
        if self.lower then self.lower:add(number) else self.lower = setmetatable({amount = number}, Branch) end
    elseif self.higher then self.higher:add(number)
    else self.higher = setmetatable({amount = number}, Branch) end
end

local function tree_sum(branch)
    if not branch then return 0 end
    return (tree_sum(branch.lower) + branch.amount + tree_sum(branch.higher)) % 1000003
end

function trees(n)
    local total = 0
    for pass = 1, n do
        local root = setmetatable({amount = 500}, Branch)
        for i = 1, 1000 do root:add((i * 619 + pass) % 1009) end
        total = (total + tree_sum(root)) % 1000003
    end
    return total
end

function formats(n)
    local total = 0
    for i = 1, n do total = total + #(string.format("%06d", i) .. " " .. string.format("%.2f", i * 0.25)) end
    return total
end

function matrices(n)
    local a, b, c = {}, {}, {}
    for i = 1, 60 do
        a[i], b[i], c[i] = {}, {}, {}
        for j = 1, 60 do a[i][j], b[i][j] = i + j + 0.0, i - j + 0.0 end
    end
    for pass = 1, n do
        for i = 1, 60 do
            for j = 1, 60 do
                local sum = 0.0
                for k = 1, 60 do sum = sum + a[i][k] * b[k][j] end
                c[i][j] = sum + pass
            end
        end
    end
    return math.tointeger(c[17][23])
end

local function descend(depth, n, label)
    if depth > 0 then return descend(depth - 1, n, label) + 0 end
    local branch
    for i = 1, n do branch, label = setmetatable({}, Branch), tostring(i) end
    return #label
end

function deep_calls(n) return descend(1000, n, "") end

local function split_csv(line)
    local fields, field, quoted = {}, "", false
    for i = 1, #line do
        local c = line:sub(i, i)
        if c == '"' then quoted = not quoted
        elseif c == "," and not quoted then fields[#fields + 1] = field; field = ""
        else field = field .. c end
    end
    fields[#fields + 1] = field
    return fields
end
function csv(n)
    local orders, total = {}, 0
    for i = 1, n do
        local line = i .. ',"Smith, John",Widget ' .. i % 10 .. "," .. (i % 7 + 1) .. ",12.50"
        local f = split_csv(line)
        if #f == 5 then
            orders[i] = {id = tonumber(f[1]), customer = f[2], product = f[3], quantity = tonumber(f[4]), price = tonumber(f[5])}
        end
    end
    for i = 1, #orders do
        total = math.floor(total + orders[i].quantity * orders[i].price)
        total = total + #orders[i].customer + #orders[i].product
    end
    return total
end

local Queue = {}
Queue.__index = Queue
function Queue:push(task, priority)
    self.size = self.size + 1
    local at = self.size
    while at > 1 do
        local parent = at // 2
        if self.priorities[parent] <= priority then break end
        self.priorities[at] = self.priorities[parent]
        self.tasks[at] = self.tasks[parent]
        at = parent
    end
    self.priorities[at] = priority
    self.tasks[at] = task
end
function Queue:pop()
    local result, priority, task = self.tasks[1], self.priorities[self.size], self.tasks[self.size]
    self.size = self.size - 1
    local at = 1
    while at * 2 <= self.size do
        local child = at * 2
        if child < self.size then
            if self.priorities[child + 1] < self.priorities[child] then child = child + 1 end
        end
        if self.priorities[child] >= priority then break end
        self.priorities[at] = self.priorities[child]
        self.tasks[at] = self.tasks[child]
        at = child
    end
    self.priorities[at] = priority
    self.tasks[at] = task
    return result
end
function Queue:is_empty() return self.size == 0 end
function queue(n)
    local queue, result = setmetatable({priorities = {}, tasks = {}, size = 0}, Queue), 0
    for round = 1, n do
        for i = 1, 1000 do queue:push("task" .. i, (i * 7919 + round) % 1009) end
        while not queue:is_empty() do
            local task = queue:pop()
            result = (result * 31 + #task) % 1000003
        end
    end
    return result
end

local Shape = {}
Shape.__index = Shape
function Shape.new(class) return setmetatable({factor = 1.0, changes = 0, children = {}}, class) end
function Shape:area() return 0.0 end
function Shape:scale(by) self.factor = self.factor * by; self:changed(1) end
function Shape:changed(how) self.changes = self.changes + 1; return self.changes end
function Shape:total_area()
    local sum = self:area()
    for i = 1, #self.children do sum = sum + self.children[i]:total_area() end
    return sum
end
local Circle = setmetatable({}, Shape)
Circle.__index = Circle
function Circle:area() return self.radius * self.radius * 3.14 * self.factor end
local Box = setmetatable({}, Shape)
Box.__index = Box
function Box:area() return self.width * self.height * self.factor end
function Box:changed(how) self.changes = self.changes + 2; return Shape.changed(self, how) end
function shapes(n)
    local root, total = Shape.new(Shape), 0.0
    for i = 1, 50 do
        local shape
        if i % 2 == 0 then shape = Shape.new(Circle); shape.radius = 2.0
        else shape = Shape.new(Box); shape.width, shape.height = 3.0, 4.0 end
        root.children[i] = shape
    end
    for i = 1, n do
        for k = 1, #root.children do root.children[k]:scale(1.0001) end
        total = root:total_area()
    end
    return math.floor(total)
end

local function minmax(values)
    local lowest, highest, sum = values[1], values[1], 0.0
    for i = 1, #values do
        if values[i] < lowest then lowest = values[i] end
        if values[i] > highest then highest = values[i] end
        sum = sum + values[i]
    end
    return lowest, highest, sum / #values
end
function statistics(n)
    local values, total = {}, 0
    for i = 1, 50 do values[i] = i * 37 % 101 end
    for i = 1, n do
        values[i % 50 + 1] = i % 211
        local lowest, highest, average = minmax(values)
        total = (total + lowest + highest + math.floor(average)) % 1000003
    end
    return total
end

local function moved(point, dx, dy) return {x = point.x + dx, y = point.y + dy, label = point.label} end
local function distance(a, b) return math.sqrt((a.x - b.x) ^ 2 + (a.y - b.y) ^ 2) end
function points(n)
    local start = {x = 0.0, y = 0.0, label = "start"}
    local here, way = start, 0.0
    for i = 1, n do
        here = moved(here, 1, 0.5)
        way = way + distance(start, here)
    end
    return math.floor(way % 1000000) + #here.label
end

local Builder = {}
Builder.__index = Builder
function Builder:append(text) self.parts[#self.parts + 1] = text; return self end
function Builder:append_line(text)
    self.parts[#self.parts + 1] = text .. "\r\n"
    self.lines = self.lines + 1
    return self
end
function Builder:to_text() return table.concat(self.parts) end
function Builder:clear() self.parts = {}; self.lines = 0 end
function builder(n)
    local html, total = setmetatable({parts = {}, lines = 0}, Builder), 0
    for i = 1, n do
        html:append("<tr><td>"):append(tostring(i)):append("</td><td>")
        html:append("Item " .. i % 100)
        html:append_line("</td></tr>")
        if i % 1000 == 0 then
            total = total + #html:to_text()
            html:clear()
        end
    end
    return total
end

local function min_max(a, b)
    if a < b then return a, b end
    return b, a
end
local function swap(a, b) return b, a end
function by_reference(n)
    local sum = 0
    for i = 1, n do
        local lowest, highest = min_max(i * 7 % 100, 50)
        lowest, highest = swap(lowest, highest)
        sum = (sum * 3 + lowest - highest) % 1000003
    end
    return sum
end

local function permute(items, count)
    if count == 1 then return items[1] * 2 + items[2] end
    local sum = 0
    for i = 1, count do
        items[i], items[count] = items[count], items[i]
        sum = sum + permute(items, count - 1)
        items[i], items[count] = items[count], items[i]
    end
    return sum % 1000003
end
function permutations(n)
    local items = {}
    for i = 1, n do items[i] = i end
    return permute(items, n)
end

-- An assignment of the interpreter's copies the structure, one of Lua's only refers to it.
function heap(n)
    local heap, count, sum = {}, 0, 0
    for i = 1, n do
        count = count + 1
        heap[count] = {priority = i * 7919 % 10007, title = "task"}
        local at = count
        while at > 1 do
            local child = at
            at = at // 2
            if heap[at].priority <= heap[child].priority then break end
            heap[at], heap[child] = heap[child], heap[at]
        end
    end
    while count > 0 do
        sum = (sum * 31 + heap[1].priority) % 1000003
        heap[1] = heap[count]
        count = count - 1
        local at, child = 1, 2
        while child <= count do
            if child < count and heap[child + 1].priority < heap[child].priority then child = child + 1 end
            if heap[at].priority <= heap[child].priority then break end
            heap[at], heap[child] = heap[child], heap[at]
            at, child = child, child * 2
        end
    end
    return sum
end

local Button = {}
Button.__index = Button
function Button:clicked() self.clicks = self.clicks + 1 end
local function trigger(object, event)
    if not object[event] then return -1 end
    object[event](object)
    return 1
end
function triggers(n)
    local button, ran = setmetatable({clicks = 0}, Button), 0
    for i = 1, n do
        if trigger(button, "clicked") == 1 then ran = ran + 1 end
        button:clicked()
    end
    return ran + button.clicks
end

local Stack = {}
Stack.__index = Stack
function Stack:push(item) self.top = self.top + 1; self.items[self.top] = item end
function Stack:pop() local item = self.items[self.top]; self.top = self.top - 1; return item end
function Stack:size() return self.top end
function stack(n)
    local stack, total = setmetatable({items = {}, top = 0}, Stack), 0
    for i = 1, n do
        stack:push(i)
        stack:push(i * 2)
        total = (total + stack:pop()) % 1000003
    end
    while stack:size() > 0 do total = (total + stack:pop()) % 1000003 end
    return total
end

local function is_safe(board, row, column)
    for i = 1, row - 1 do
        if board[i] == column or math.abs(board[i] - column) == row - i then return false end
    end
    return true
end
local function place_queens(board, row, n)
    if row > n then return 1 end
    local solutions = 0
    for column = 1, n do
        if is_safe(board, row, column) then
            board[row] = column
            solutions = solutions + place_queens(board, row + 1, n)
        end
    end
    return solutions
end
function queens(n) return place_queens({}, 1, n) end

function hanoi(n)
    local moves = 0
    local function move_disks(n, source, target, spare)
        if n == 0 then return end
        move_disks(n - 1, source, spare, target)
        moves = moves + 1
        move_disks(n - 1, spare, target, source)
    end
    move_disks(n, "A", "C", "B")
    return moves
end

local Memo = {}
Memo.__index = Memo
function Memo:fib(n)
    if n <= 2 then return 1 end
    if self.known[n] then return self.known[n] end
    local result = self:fib(n - 1) + self:fib(n - 2)
    self.known[n] = result
    return result
end
function memo(n)
    local total = 0
    for i = 1, n do total = (total + setmetatable({known = {}}, Memo):fib(50)) % 1000003 end
    return total
end

function digits(n)
    local total = 0
    for i = 1, n do
        local rest = i
        while rest > 0 do
            total = total + rest % 10
            rest = rest // 10
        end
    end
    return total
end

local function hash(text)
    local hash = 5381
    for i = 1, #text do hash = (hash * 33 + text:byte(i)) % 16777216 end
    return hash
end
function hashes(n)
    local total = 0
    for i = 1, n do total = (total + hash("customer_" .. i)) % 1000003 end
    return total
end
