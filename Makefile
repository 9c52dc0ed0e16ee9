# make test       set up, build, install, run the tests (TESTS=tests/... for a part of them)
# make search     set up, build, install, and search a made-up market for signals
# make deliver    bring what searches have found to a made-up service, and see what it says
# make sanitize   the tests under the sanitizers, except whole searches
# make bench      the benchmarks (BENCH=name for one of them)
# make format     format all code; make check-format only looks

SHELL := bash
export PIP_DISABLE_PIP_VERSION_CHECK := 1
TESTS ?= tests
BENCH ?=
python := .venv/bin/python
pytest := $(python) -m pytest -n logical
sources := $(shell find host src platform tests -name '*.?pp' -o -path 'platform/*.py') tools/write_stubs.py \
  CMakeLists.txt pyproject.toml
cpp := $(shell find host src tests -name '*.cpp' -o -name '*.hpp')

# One make at a time sets up and builds; whoever waits for it finds all done.
ready := @flock -n Makefile true || echo "Waiting for another make."; flock Makefile $(MAKE) -s

.PHONY: test search deliver sanitize bench format check-format clean

test:
	$(ready) build/installed .venv/dev-ready
	$(pytest) $(TESTS)

search:
	$(ready) build/installed
	PYTHONPATH=examples $(python) -m local_search

deliver:
	$(ready) build/installed
	PYTHONPATH=examples $(python) -m local_service

build/installed: .venv/ready $(sources)
	@echo "Building the package: a minute or two the first time, later only what has changed."
	@$(python) -m pip install -q --no-build-isolation --no-deps --force-reinstall \
	  -C build-dir=build/release -C cmake.define.QUILLMERE_TESTS=ON .
	@touch $@

# All of it is set up again once its Python was removed or replaced.
ifeq ($(shell $(python) -c 'import pip; print("works")' 2>/dev/null),)
.PHONY: .venv/ready
endif

.venv/ready: requirements-build.txt
	@echo "Setting up .venv."
	@python=$$(tools/find-python) && rm -f .venv/bin/python* && "$$python" -m venv .venv
	@$(python) -m pip install -q -r $<
	@touch $@

.venv/%-ready: requirements-%.txt .venv/ready
	@echo "Installing $<."
	@$(python) -m pip install -q -r $<
	@touch $@

# Only our libraries are instrumented, so the runtimes are loaded before the interpreter.
# The interpreter itself leaks at exit; and objects must come from malloc to be watched.
runtimes := $$($(CXX) -print-file-name=libasan.so) $$($(CXX) -print-file-name=libubsan.so)
sanitized := PYTHONPATH=build/sanitize/site PYTHONMALLOC=malloc \
  LD_LIBRARY_PATH="$$PWD/build/sanitize" LD_PRELOAD="$(runtimes) libbeside_sanitizers.so" \
  ASAN_OPTIONS=detect_leaks=0:allocator_may_return_null=1 \
  UBSAN_OPTIONS=print_stacktrace=1:halt_on_error=1

sanitize:
	$(ready) .venv/dev-ready
	@mkdir -p build
	PATH="$$PWD/.venv/bin:$$PATH" cmake -S . -B build/sanitize -G Ninja \
	  -DCMAKE_BUILD_TYPE=Release -DQUILLMERE_SANITIZE=ON -DQUILLMERE_TESTS=ON \
	  -DPython_EXECUTABLE="$$PWD/$(python)" >build/sanitize.log \
	  || { cat build/sanitize.log; exit 1; }
	.venv/bin/cmake --build build/sanitize
	.venv/bin/cmake --install build/sanitize --prefix build/sanitize/site >/dev/null
	$(sanitized) $(pytest) -m 'not whole_search' $(TESTS)

bench:
	$(ready) build/installed .venv/bench-ready
	$(python) benchmarks/run.py $(BENCH)

format:
	$(ready) .venv/dev-ready
	@.venv/bin/clang-format -i $(cpp)
	.venv/bin/ruff check -q --fix . && .venv/bin/ruff format -q .

check-format:
	$(ready) .venv/dev-ready
	@.venv/bin/clang-format --dry-run -Werror $(cpp)
	.venv/bin/ruff check -q . && .venv/bin/ruff format -q --check .

clean:
	rm -rf .venv build
