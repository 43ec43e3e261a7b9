# The commands of the README. Each installs what the machine lacks, builds and goes.
.PHONY: run test bench format
.DEFAULT_GOAL := test

# The core reads the C locale only; others end its start.
export LANG := C
unexport LC_ALL

test:
	@tools/install library testing tests
	cmake --preset tests
	cmake --build --preset tests
	ctest --preset tests

run:
	@tools/install library
	@tools/build release kmxcore kmxhost_java kmxhost kmxserver
	@programs/demo

bench:
	@tools/install library testing
	cmake --preset release -DKMX_BENCHMARKS=ON
	cmake --build --preset release
	@tools/bench

format:
	git ls-files -co --exclude-standard '*.h' '*.cpp' '*.c' | xargs -r clang-format -i
