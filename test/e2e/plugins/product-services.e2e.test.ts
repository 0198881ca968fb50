/*
 * Runs the built application with one sample package and checks what its host services do: a notes
 * service, the SSH agent and a runtime for agents. `running` sets these up in one home folder,
 * after leaving an unfinished change in the journal there for the application to find. Most tests
 * begin with `open`, which starts the application again if a test before ended it, empties the
 * list of requests and opens the sample's panel. The tests share that state, so requests,
 * permissions and keys are reset or given back along the way.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { createPluginHostServiceEffectJournalStore } from '#core/main/plugin-host/services/calls/effect-store.ts';
import { ApplicationInstances } from '#core/main/workspace/instances.ts';
import { standInRuntime } from '#product/main/managed-runtime/testing.ts';
import { NO_ANSWER, startFakeQuorvane } from '#product/main/quorvane/testing.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { cardOf, openPlugins } from '../../driver/plugins.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleCompanion } from '../../plugins/companion/package.ts';
import { openCompanion } from '../../plugins/companion/panel.ts';
import { program } from '../../program.ts';

const long = { timeout: 300_000 };

/** A change that a plugin had asked of a host service, and that the application never heard the end of. */
const effect = {
  installationId: 'gone',
  packageDigest: `sha256:${'a'.repeat(64)}`,
  catalogueDigest: `sha256:${'a'.repeat(64)}`,
  sourceRevision: mintPluginRefHandle(),
  localId: 'wiki',
  operationId: 'publish',
  effect: 'write',
  idempotencyKey: mintPluginRefHandle(),
  input: null,
} as const;

function openEffects(home: string) {
  // The application is started with the same home and has to find its user data here. The function
  // runs twice, before the start and again in the first test, so the folder may already exist.
  const userData = join(home, '.config/Vorn');
  mkdirSync(userData, { recursive: true });
  // This process gets a new folder for its leases at each call.
  useFileLeaseDirectory(makeFolder());
  const instances = new ApplicationInstances(userData, () => false);
  const store = createPluginHostServiceEffectJournalStore(userData);
  return { instances, journal: new PluginHostServiceEffectJournal({ store, instances }) };
}

/** The sample with all that it uses: the services, an agent for keys, and a stand-in for the runtime of agents. */
const running = startOnce(async () => {
  await using ends = new AsyncDisposableStack();
  const home = makeFolder();
  const { journal, instances } = openEffects(home);
  // Begun and dispatched, but never settled, and then the instance is given up. To the
  // application, which starts later, this is a call whose outcome nobody knows.
  const start = journal.begin(effect);
  if (start.outcome !== 'started') throw new Error(start.outcome);
  journal.markDispatched(start.record);
  instances.dispose();
  const quorvane = await startFakeQuorvane(home, undefined, (end) => ends.defer(end));
  const socket = join(home, 'agent');
  // The agent comes in the same package.
  const sshKeygen = program('sshKeygen');
  // `-D` keeps the agent in the foreground, so that `kill` reaches the agent itself and not a
  // parent that has already left.
  const agent = spawn('ssh-agent', ['-D', '-a', socket], { stdio: ['ignore', 'pipe', 'inherit'] });
  ends.defer(() => void agent.kill());
  // The agent prints its socket once it listens there, so the first output means that clients can
  // connect.
  await once(agent.stdout, 'data');
  const runtime = standInRuntime(home);
  const identity = join(home, 'runtime.json');
  writeFileSync(identity, JSON.stringify(runtime));
  const application = ends.use(
    await startApplication({
      folder: makeFolder(),
      home,
      builtinPackages: [await bundleCompanion(makeFolder())],
      parameters: [`--vorn-home=${home}`],
      environment: { SSH_AUTH_SOCK: socket, VORN_E2E_MANAGED_RUNTIME_IDENTITY: identity },
    }),
  );
  // Replaces the whole environment of `ssh-add`, so `PATH` has to be carried over for the program
  // to be found.
  const env = { SSH_AUTH_SOCK: socket, PATH: process.env['PATH'] };
  // Hands the registered ends over to the returned object; left in `ends`, they would be disposed
  // of on return.
  const started = ends.move();
  return {
    application,
    quorvane,
    runtime,
    /** Makes the only key in the home folder; the agent has none. */
    makeKey(passphrase: string): void {
      const file = join(home, '.ssh/boat');
      // An existing file would make `ssh-keygen` ask before overwriting, so the folder goes first.
      // An empty passphrase makes a key without one. Emptying the agent at the end ensures that
      // "boat", the key's comment, shows up in `keys` only if the present test added it.
      rmSync(join(home, '.ssh'), { recursive: true, force: true });
      mkdirSync(join(home, '.ssh'));
      execFileSync(sshKeygen, ['-q', '-t', 'ed25519', '-C', 'boat', '-N', passphrase, '-f', file]);
      execFileSync('ssh-add', ['-q', '-D'], { env });
    },
    // `ssh-add -l` exits with an error when the agent is empty. `spawnSync` does not throw for
    // that, so an empty agent can be polled like a full one.
    keys: () => spawnSync('ssh-add', ['-l'], { env, encoding: 'utf8' }).stdout,
    [Symbol.asyncDispose]: () => started.disposeAsync(),
  };
});

/** The panel of the sample, in an application that a test before may have ended. */
async function open() {
  const all = await running();
  if (!all.application.isRunning) await all.application.start();
  // Emptied in place, as the service keeps adding to this same list. The reply is not reset here,
  // so a test that depends on one sets it.
  all.quorvane.requests.length = 0;
  return { ...all, ...(await openCompanion(all.application)) };
}

/** The person says in the settings what came of a change with an unknown outcome. */
async function settle(application: Application, change: RegExp): Promise<void> {
  const { page } = application;
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: change });
  await row.waitFor();
  await application.takePicture('host-service-effects');
  // Pressed twice, in the row and then in the dialog that confirms it. Waiting for the row to go
  // means that callers continue only after the settings have taken the answer.
  await row.getByRole('button', { name: 'It was made' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'It was made' }).click();
  await row.waitFor({ state: 'detached' });
}

test(
  'an unknown outcome stands in the settings after a crash, and a retry of a settled one changes nothing',
  long,
  async () => {
    const { application } = await running();
    await settle(application, /A removed plugin, wiki: publish/);
    // Opens the journal from this process and begins the same change with the same key. It gets
    // the settled record back and no new start, and the result still says that the outcome is
    // unknown, although the person said it was made.
    expect(openEffects(application.home).journal.begin(effect)).toMatchObject({
      outcome: 'replay',
      record: { state: 'settled', result: { outcome: 'outcome-unknown' } },
    });
  },
);

test('a key goes to the running agent once the person agrees', long, async () => {
  const { application, makeKey, keys, press, says } = await open();
  makeKey('');
  await press('Add keys');
  await application.page.getByRole('button', { name: 'Add key', exact: true }).click();
  await says('boat: ok');
  // Read once without polling: the panel's "ok" has to mean that the agent already holds the key.
  expect(keys()).toContain('boat');
});

test('a key with a passphrase is finished in a terminal, where the person types it', long, async () => {
  const { application, makeKey, keys, press } = await open();
  const { page } = application;
  makeKey('low tide');
  await press('Add keys');
  await page.getByRole('button', { name: 'Add key', exact: true }).click();
  await page.getByRole('button', { name: 'Open terminal', exact: true }).click({ timeout: 60_000 });
  const shown = () => page.locator('.xterm-rows').allTextContents();
  // The prompt has to be there before anything is typed, and until then the agent must not have
  // the key.
  await expect.poll(shown, { timeout: 60_000 }).toContainEqual(expect.stringMatching(/Enter passphrase for .*boat/));
  expect(keys()).not.toContain('boat');
  await application.takePicture('ssh-passphrase');
  await page.bringToFront();
  await page.keyboard.type('low tide');
  await page.keyboard.press('Enter');
  await expect.poll(keys, { timeout: 30_000 }).toContain('boat');
  await expect.poll(shown).toContainEqual(expect.stringMatching(/Identity added/));
});

test('a call under way ends when the person withdraws the permission', long, async () => {
  const { application, quorvane, press } = await open();
  // The service leaves the request open, so `waiting` stays at 1 until the application gives the
  // call up.
  quorvane.state.reply = () => NO_ANSWER;
  await press('Read');
  await expect.poll(() => quorvane.state.waiting, { timeout: 60_000 }).toBe(1);
  await openPlugins(application);
  const card = cardOf(application, 'sample.companion');
  await card.getByText('Permissions', { exact: true }).click();
  const permission = card.locator('[data-capability=host-service]');
  await permission.getByRole('button', { name: 'Revoke' }).click();
  // The call itself has 20 seconds.
  await expect.poll(() => quorvane.state.waiting, { timeout: 15_000 }).toBe(0);
  await permission.getByText('Denied').waitFor();
  // The permission is given back, because later tests use the host service again.
  await permission.getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission.getByText('Allowed').waitFor();
});

test(
  "nothing of an agent's session outlives a killed application, and a write with one key arrives once over it",
  long,
  async () => {
    const { application, quorvane, runtime, press, says } = await open();
    // With no answer the write can neither succeed nor fail, so killing the application leaves its
    // outcome unknown.
    quorvane.state.reply = () => NO_ANSWER;
    await press('Start');
    await says(/Start: .*"running":true/);
    await press('Models');
    await says(/Models: .*local\/small/);
    await press('Config');
    await says(/Config: .*runtime_route_refused/);
    await press('Session');
    const shown = () => application.page.locator('.xterm-rows').allTextContents();
    await expect.poll(shown, { timeout: 30_000 }).toContainEqual(expect.stringMatching(/view of http.*ses_1/));
    await press('Write once');
    // The first write has to arrive before the button is pressed again; the second press repeats
    // the same key while that call is still open.
    await expect.poll(() => quorvane.requests.length, { timeout: 60_000 }).toBe(1);
    await press('Write once');

    // Matches full command lines that contain the runtime's folder. The list is taken before the
    // kill, as these are the processes that must be gone afterwards. With no match `pgrep` fails
    // and so does the test.
    const listed = execFileSync(program('pgrep'), ['-f', runtime.root], { encoding: 'utf8' });
    const processes = listed.trim().split('\n').map(Number);
    expect(processes.length).toBeGreaterThan(0);
    await application.kill();
    await expect.poll(() => processes.filter(isProcessAlive), { timeout: 15_000 }).toEqual([]);
    await application.start();

    await settle(application, /memory: write/);
    // The old panel went with the old window. It is opened directly and not through `open`, which
    // would empty the requests and spoil the count below.
    const again = await openCompanion(application);
    await again.press('Write once');
    await again.says(/Write once: .*outcome-unknown/);
    // Still the one request from before the kill: the repeated write was answered from the
    // journal.
    expect(quorvane.requests).toHaveLength(1);
  },
);

test('a window that is closed while the runtime starts leaves none of it', long, async () => {
  const { application, runtime, press } = await open();
  // `pgrep` exits with an error when nothing matches, which `spawnSync` tolerates; empty output
  // then means that no runtime is left.
  const runtimes = () => spawnSync(program('pgrep'), ['-f', runtime.executable], { encoding: 'utf8' }).stdout;
  await press('Start without end');
  await expect.poll(runtimes, { timeout: 60_000 }).not.toBe('');
  expect(await application.close()).toBe(0);
  // No polling here: closing has to wait for the runtime, even one that is still starting.
  expect(runtimes()).toBe('');
});

test('a shipped package reads from and writes to Quorvane, until the packages are others', long, async () => {
  const { application, quorvane, press, says } = await open();
  quorvane.state.reply = ({ method }) => ({ body: { answered: method } });
  await press('Read');
  await says(/Read: .*"answered":"GET"/);
  await press('Write');
  await says(/Write: .*"answered":"POST"/);
  // The exact list also shows that each press sent one request, the read with its text in the
  // query and the write without.
  expect(quorvane.requests.map(({ url }) => url)).toEqual(['/v1/notes?text=tide', '/v1/notes']);

  const now = new Date();
  // Only the times of the inventory change, not its content. That is enough for the running
  // application to drop the panel and to list no plugins any more.
  utimesSync(join(application.dist, 'builtin-plugins/package-inventory.json'), now, now);
  await expect
    .poll(() => application.page.locator('.panel-body').textContent(), { timeout: 30_000 })
    .not.toMatch('Read');
  await expect(application.page.evaluate('vorn.pluginsList()')).resolves.toEqual([]);
});
