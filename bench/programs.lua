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
