#!/usr/bin/env bash
# Makes the certificates of the tests anew. Their keys are no secret, and nothing else may trust them.
set -euo pipefail
here=$(realpath "$(dirname "$0")")
cd "$(mktemp -d)"
trap 'rm -r "$PWD"' EXIT

cat >settings <<END
[ca]
default_ca = tests
[tests]
database = index
serial = serial
new_certs_dir = .
default_md = sha256
copy_extensions = copy
policy = names
[names]
C = optional
O = optional
CN = supplied
END
touch index
echo 0101 >serial

# Takes a name, its issuer's, the last year, a subject and the request's options. A file has the key too.
make() {
    local name=$1 issuer=$2 year=$3 subject=$4 signer=(-selfsign -keyfile key)
    shift 4
    [ "$issuer" = "$name" ] || signer=(-cert "$here/$issuer.pem" -keyfile "$here/$issuer.pem")
    openssl req -config /dev/null -new -subj "$subject" -keyout key -out request "$@"
    openssl ca -config settings -batch -notext -in request -out certificate "${signer[@]}" \
        -startdate 20000101000000Z -enddate "${year}0101000000Z"
    cat certificate key >"$here/$name.pem"
}
curve=(-newkey ec -pkeyopt ec_paramgen_curve:P-256)
loopback=(-addext subjectAltName=IP:127.0.0.1)

make authority authority 2200 /O=Tests/CN=Authority -noenc -newkey rsa:2048 \
    -addext basicConstraints=critical,CA:true,pathlen:2 -addext keyUsage=critical,keyCertSign
make server authority 2200 /C=JP/O=Tests/CN=Server -noenc "${curve[@]}" "${loopback[@]}"
make expired authority 2001 /CN=Expired -noenc "${curve[@]}" "${loopback[@]}"
make client authority 2200 /CN=Client -passout pass:1234 "${curve[@]}"
make self_signed self_signed 2200 /CN=Self -noenc "${curve[@]}" "${loopback[@]}"
make elsewhere elsewhere 2200 /CN=Elsewhere -noenc "${curve[@]}" -addext subjectAltName=DNS:elsewhere.invalid
