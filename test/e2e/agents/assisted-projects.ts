/** The projects in which agents assist, and what the scripted agent does when it is asked. */
import { BUSY } from '#core/main/developer/insights/profiling/testing.ts';
import { installPackages, makeVenv } from '#core/main/developer/test/testing.ts';
import { ESLINT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { WITH_ESLINT } from '../../driver/eslint.ts';
import { commitAll } from '../../driver/fixture.ts';
import { WITHOUT_SERVERS } from '../../driver/testing.ts';
import { lacks, program } from '../../program.ts';

/**
 * A project is plain data plus one hook. The prepare functions below commit what the folder holds,
 * so the files have to be written there before prepare is called; otherwise the first commit would
 * lack them.
 */
export interface AssistedProject {
  /**
   * Keys are paths relative to the project's folder and may name subfolders, as
   * '.vscode/tasks.json' does below. Values are the complete texts, with their line ends.
   */
  readonly files: Readonly<Record<string, string>>;
  /**
   * It returns nothing that could be awaited, so whatever it starts has to be finished when it
   * returns.
   */
  readonly prepare: (folder: string) => void;
  /** A language server costs as much as the application's own start, so each project has only those that it needs. */
  readonly settings: object;
}

/**
 * It is used as a key in the files of the projects below, so the script lies in the project's root
 * and is committed along with the code.
 */
export const SCRIPT = 'agent-script.json';

const SHARE = `def share(total, count):
    if count < 0:
        return -1
    return total / count


if __name__ == "__main__":
    print(share(10, 0))
`;
/**
 * Derived from SHARE so that the two differ in the guard alone: share(10, 0) now returns -1. If
 * the guard in SHARE were reworded, replace would find nothing and return the text unchanged, and
 * the scripted fix would silently fix nothing.
 */
export const SHARE_FIXED = SHARE.replace('count < 0', 'count <= 0');
/**
 * It passes a count of 2, so it reaches the division (10 / 2 is 5) and leaves "return -1"
 * unreached. That gap is what the candidate test fills.
 */
const SHARE_TEST = 'from share import share\n\n\ndef test_share():\n    assert share(10, 2) == 5\n';
/**
 * It fails on SHARE, where the division raises, and passes on SHARE_FIXED, where 0 <= 0 returns
 * -1. A regression test has to do both to prove the fix.
 */
export const REGRESSION = `from share import share


def test_nobody():
    assert share(10, 0) == -1
`;
export const COVERING = 'from share import share\n\n\ndef test_debt():\n    assert share(10, -1) == -1\n';
/**
 * The source is the same constant that the 'cover-tests' entry writes to test_debt.py, so what the
 * report claims and what lies in the file can't drift apart. The selector has to stay the name of
 * the function in COVERING, and the path the name of that file.
 */
const CANDIDATE = {
  schema: 'ide.generated-test@1',
  id: 'debt',
  revision: '$revision',
  testPath: 'test_debt.py',
  runner: 'pytest',
  source: COVERING,
  selector: 'test_debt',
  target: { path: 'share.py', uncoveredLines: [3] },
  style: { referencePath: 'test_share.py', fixtureNames: [], naming: 'test_*' },
};
/** It runs fourteen times. */
export const BRIEFLY_BUSY = BUSY.js.replace('300', '100');

/** Its programs are debugged, and run by the host to check what an agent claims. */
export const CHECKED: AssistedProject = {
  files: {
    'share.py': SHARE,
    'test_share.py': SHARE_TEST,
    'busy.js': BRIEFLY_BUSY,
    'main.js': 'const cost = (count) => {\n  const total = 10 * count;\n  return total;\n};\ncost(-2);\n',
    '.gitignore': '.venv\n',
    [SCRIPT]: JSON.stringify({
      'debug.explain-stop': {
        report: { identity: '$stop', summary: 'The count is negative.', hypotheses: [], nextSteps: [] },
      },
      'debug.investigate': {
        report: {
          identity: '$stop',
          summary: 'It divides by zero.',
          hypotheses: [
            { id: 'nobody', status: 'checking', title: 'Nobody shares', evidence: [{ label: 'count is 0' }] },
          ],
          nextSteps: [],
          regression: { hypothesisId: 'nobody', testPath: 'test_nobody.py' },
        },
        files: { 'share.py': SHARE_FIXED, 'test_nobody.py': REGRESSION },
      },
      'cover-tests': { report: { candidateJSON: { $json: CANDIDATE } }, files: { 'test_debt.py': COVERING } },
      'performance.optimize': { report: {}, files: { 'busy.js': BUSY.js } },
    }),
  },
  prepare(folder) {
    // The state that is committed is the one with the faulty guard, so a later fix shows up as a
    // change against it.
    commitAll(folder);
    // Without a system Python the environment is left out instead of failing here, so the
    // JavaScript half of the project can still be used. The environment itself is kept out of Git
    // by the .gitignore above.
    if (!lacks('systemPython')) makeVenv(program('systemPython'), folder);
  },
  settings: WITHOUT_SERVERS.settings,
};

/**
 * The project has no file named apples, so cat fails and the task with it. The command in the
 * 'run.explain-failure' report creates that file, after which the same task would succeed.
 */
const HARVEST = { label: 'harvest', type: 'process', command: 'cat', args: ['apples'] };

/** One that has a problem, and can be run in several ways. */
export const LINTED: AssistedProject = {
  files: {
    'eslint.config.mjs': "export default [{ files: ['**/*.js'], rules: { 'no-var': 'error' } }];\n",
    'a.js': 'export var a = 1;\n',
    'a.test.js':
      "import { expect, test } from 'vitest';\nimport { a } from './a.js';\n\ntest('is one', () => expect(a).toBe(1));\n",
    'package.json':
      '{ "type": "module", "scripts": { "start": "node a.js", "build": "node a.js" }, "devDependencies": { "vitest": "*" } }\n',
    '.gitignore': 'node_modules\n',
    '.vscode/launch.json':
      '{\n  // The one that I use.\n  "version": "0.2.0",\n  "configurations": [{ "name": "Mine", "type": "node" }]\n}\n',
    '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks: [HARVEST] }),
    [SCRIPT]: JSON.stringify({
      'diagnostics.explain': { report: { explanation: 'A var is seen too early.', sources: [] } },
      'diagnostics.fix': { report: { explanation: 'It is a let now.' }, files: { 'a.js': 'export let a = 1;\n' } },
      'run.configure': {
        report: {
          proposals: [
            {
              destination: 'launch',
              id: 'one',
              name: 'Start the server',
              explanation: 'As package.json starts it.',
              configuration: { type: 'node', request: 'launch', program: 'a.js' },
              requiredFiles: ['a.js'],
              errors: [],
            },
          ],
        },
      },
      'run.explain-failure': {
        report: {
          cause: 'code',
          explanation: '<b>There are no apples.</b>',
          sources: [],
          commands: [
            {
              id: 'one',
              command: 'echo ripe > apples',
              cwd: '$request.origin.projectId',
              shell: '/bin/sh',
              explanation: 'Grow some.',
              changesEnvironment: false,
            },
          ],
          configurationFix: null,
        },
      },
    }),
  },
  // Committed before anything is installed, so the commit holds just the files listed above.
  prepare(folder) {
    commitAll(folder);
    // The test file imports vitest, so it can't run until the package is there. What lands in
    // node_modules is ignored by Git.
    installPackages(folder, 'vitest');
  },
  settings: {
    languageServers: WITH_ESLINT.settings.languageServers.filter(({ id }) => id === ESLINT_LANGUAGE_SERVER_ID),
    allowProjectCode: true,
  },
};

/**
 * It stands apart because it is also the first line of price.ts. It names tax before the line that
 * declares it, which works since the body runs at a call, after the module has been evaluated:
 * price() is max(2, 10), so 10, and the total in shop.ts is 30.
 */
export const FIRST_PRICE = 'export const price = (): number => Math.max(tax(), 10);';

/** Its symbols are renamed. Its tests write the script themselves. */
export const SHOP = {
  files: {
    'a.txt': 'const a = 1;\n',
    'bill.ts': "import { fee } from './fee';\n\nexport const total = fee(3);\n",
    'fee.ts': `export function fee(count: number): number {
  return base() * count;
}
function base(): number {
  return 10;
}
`,
    'page.txt': '<p>1 tea</p>\r\n<p>More</p>\r\n',
    'price.ts': `${FIRST_PRICE}\nconst tax = (): number => 2;\n`,
    'shop.ts': "import { price } from './price';\n\nexport const total = 3 * price();\n",
    'tsconfig.json': '{ "compilerOptions": { "strict": true, "lib": ["es2022"], "types": [] } }\n',
    [SCRIPT]: '{}',
  },
  // There is nothing to install, and void drops whatever commitAll returns.
  prepare: (folder) => void commitAll(folder),
  settings: { languageServers: undefined, allowProjectCode: undefined },
} as const satisfies AssistedProject;
