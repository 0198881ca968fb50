// Every real outside program that a test or a bench runs. `npm test` and `npm run bench` install from this table, and
// tests get their programs only from it: so nothing that was installed by hand can hide a missing row.
// Plain JavaScript, since the set-up reads it on whatever Node the machine has.
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/**
 * `command` is a name on the path, or the absolute path of a file that the Debian package brings.
 * Rows with `bench` are peers of measurements, which the tests don't need.
 */
export const PROGRAMS = {
  // The display of the end-to-end tests
  Xvfb: { command: 'Xvfb', package: 'xvfb' },
  openbox: { command: 'openbox', package: 'openbox' },
  xdotool: { command: 'xdotool', package: 'xdotool' },
  xclip: { command: 'xclip', package: 'xclip' },
  fonts: { command: '/usr/share/fonts/truetype/dejavu', package: 'fonts-dejavu-core' },

  // Plugin packages
  zip: { command: 'zip', package: 'zip' },

  // Terminals
  bash: { command: 'bash', package: 'bash' },
  zsh: { command: 'zsh', package: 'zsh' },
  fish: { command: 'fish', package: 'fish' },
  vi: { command: 'vi', package: 'vim-tiny' },

  // Language servers
  go: { command: 'go', package: 'golang-go' },
  gopls: { command: 'gopls', package: 'gopls' },
  rope: { command: '/usr/lib/python3/dist-packages/rope', package: 'python3-rope' },
  openssl: { command: 'openssl', package: 'openssl' },
  clangd: { command: 'clangd-16', package: 'clangd-16' },

  // Tasks, debuggers, test runners and profilers
  debugpy: { command: '/usr/lib/python3/dist-packages/debugpy', package: 'python3-debugpy' },
  systemPython: { command: '/usr/bin/python3', package: 'python3' },
  pytest: { command: '/usr/lib/python3/dist-packages/pytest', package: 'python3-pytest' },
  pytestCov: { command: '/usr/lib/python3/dist-packages/pytest_cov', package: 'python3-pytest-cov' },
  ipykernel: { command: '/usr/lib/python3/dist-packages/ipykernel', package: 'python3-ipykernel' },
  jupyterServer: { command: 'jupyter-server', package: 'jupyter-server' },
  sqlite3: { command: 'sqlite3', package: 'sqlite3' },
  sshKeygen: { command: 'ssh-keygen', package: 'openssh-client' },
  phpunit: { command: 'phpunit', package: 'phpunit' },
  gdb: { command: 'gdb', package: 'gdb' },
  cmake: { command: 'cmake', package: 'cmake' },
  make: { command: 'make', package: 'make' },
  dlv: { command: 'dlv', package: 'delve' },
  lldbDap: { command: 'lldb-dap-19', package: 'lldb-19' },
  gcc: { command: 'gcc', package: 'gcc' },
  libcHeaders: { command: '/usr/include/stdio.h', package: 'libc6-dev' },
  javac: { command: 'javac', package: 'default-jdk-headless' },
  npm: { command: 'npm', package: 'npm' },
  perf: { command: 'perf', package: 'linux-perf' },
  chromium: { command: 'chromium', package: 'chromium' },
  ps: { command: '/bin/ps', package: 'procps' },
  pgrep: { command: 'pgrep', package: 'procps' },

  // Plugins and agents
  git: { command: 'git', package: 'git' },
  sshd: { command: '/usr/sbin/sshd', package: 'openssh-server' },
  lsof: { command: 'lsof', package: 'lsof' },
  bwrap: { command: 'bwrap', package: 'bubblewrap' },
  strace: { command: 'strace', package: 'strace' },

  // Peers of the benches
  rg: { command: 'rg', package: 'ripgrep', bench: true },
};

/** Where a row's program lies, or undefined. Tests call `program` of `program.ts` instead. */
export function findProgram(name) {
  const { command } = PROGRAMS[name];
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  const places = isAbsolute(command) ? [command] : folders.map((folder) => join(folder, command));
  return places.find((place) => existsSync(place));
}

/** For code that can't be skipped: the display, the benches. */
export function requireProgram(name) {
  const path = findProgram(name);
  if (path === undefined) throw new Error(`${name} is missing: install the package ${PROGRAMS[name].package}.`);
  return path;
}

/** The Debian packages that are still missing for the tests, and with `bench` for the benches too. */
export function missingProgramPackages({ bench = false } = {}) {
  const missing = Object.entries(PROGRAMS).filter(([name, row]) => (bench || !row.bench) && !findProgram(name));
  return [...new Set(missing.map(([, row]) => row.package))];
}
