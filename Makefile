# The commands of the README. Each installs what the machine lacks, builds and goes.
.PHONY: run test bench format packages
.DEFAULT_GOAL := test

# The core reads the C locale only; others end its start.
export LANG := C
unexport LC_ALL

test: packages
	cmake --preset tests
	cmake --build --preset tests
	ctest --preset tests

run: packages
	cmake --preset release
	cmake --build --preset release --target kmxcore kmxhost_java
	@programs/demo

bench: packages
	cmake --preset release -DKMX_BENCHMARKS=ON
	cmake --build --preset release
	@for b in build/release/bench/*; do echo "== $$(basename $$b)"; $$b --benchmark_min_time=0.2 || exit 1; done

format:
	git ls-files -co --exclude-standard '*.h' '*.cpp' '*.c' | xargs -r clang-format -i

packages:
	@missing=$$(for p in $$(cat packages.txt); do \
	   dpkg-query -W -f='$${Status}' $$p 2>/dev/null | grep -q 'ok installed' || echo $$p; done); \
	 if [ -n "$$missing" ]; then \
	   sudo=$$([ $$(id -u) = 0 ] || echo sudo); \
	   $$sudo apt-get update -qq && \
	   $$sudo env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y --no-install-recommends $$missing; \
	 fi
