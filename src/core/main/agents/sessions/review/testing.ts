/** For tests: reviews and workstreams over a real project, with real leases, ledger, content and history. */
import { chmodSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { AgentSessionReviewOperation } from '#contracts/plugin-api/agents/session-operations.ts';
import type { AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import {
  LEDGER_OWNER,
  LEDGER_PROJECT,
  ledgerAttempt,
  ledgerDocument,
  ledgerRecord,
  ledgerSession,
} from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { LocalHistoryStore } from '../../../workspace/history/local-history-store.ts';
import { OPEN_POLICY, runGit } from '../../containment/snapshot/testing.ts';
import { testContent } from '../../content/testing.ts';
import { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';
import { serializeTaskLedger } from '../../ledger/format.ts';
import { testLedgers } from '../../ledger/testing.ts';
import type { AgentWorkspaceLeasePorts } from '../../workspace/host.ts';
import { TestLeases } from '../../workspace/testing.ts';
import type { CapturedSessionCaller, StartedSessionCaller } from '../service/contract.ts';
import {
  createAgentSessionOrchestrationComposition,
  type SessionOrchestrationComposition,
  type SessionOrchestrationPorts,
} from '../workstreams/composition.ts';
import { resolveReviewPublication } from './publication.ts';

/**
 * Wires one project to one ledger, content store and history, which last as long as the instance.
 * Only the orchestration is composed anew by `restart`, so a test can stop halfway and see what
 * the next process makes of the data left behind.
 */
export class TestReviews {
  readonly leases: TestLeases;
  readonly bridge: AgentSessionLedgerBridge;
  readonly history: LocalHistoryStore;
  readonly reports: string[] = [];
  readonly joined: string[] = [];
  /**
   * Replaced by `restart`. Whoever needs it has to read the field at the time of use and not keep
   * the old value.
   */
  orchestration: SessionOrchestrationComposition;
  /** Throws once the window has gone. */
  assertCurrent: () => void = () => {};
  readonly #content = testContent();
  readonly #ledgers = testLedgers();
  /**
   * Kept so that each new composition gets the same overrides.
   */
  readonly #ports: Partial<SessionOrchestrationPorts>;
  /**
   * Counts over all tasks, so no two turns of an instance share an id.
   */
  #turns = 0;

  constructor(files: Readonly<Record<string, string | Uint8Array>>, ports: Partial<SessionOrchestrationPorts> = {}) {
    const { store } = this.#ledgers;
    this.#ports = ports;
    // The orchestration doesn't exist yet at this point. The arrow function reads it only when
    // images are committed, which also makes the bridge follow a restart.
    this.bridge = new AgentSessionLedgerBridge(store, (group, paths) => this.orchestration.commitImages(group, paths));
    // Comes before the history and the reviews folder, whose paths are taken from the leases.
    this.leases = new TestLeases(files, this.#leasePorts());
    this.history = new LocalHistoryStore(path.join(this.leases.origin.folder, 'history'), () => 50);
    mkdirSync(path.join(this.leases.storeRoot, 'reviews'), { recursive: true });
    // Has to be last, because it passes on the bridge, the leases' host and the history as they
    // are now.
    this.orchestration = this.#compose();
  }

  /** The ledger with these tasks, each with one running attempt. */
  async begin(...tasks: readonly string[]): Promise<void> {
    // All tasks go into one document, so a test with several names them in a single call.
    const records = tasks.map((id) => ledgerRecord(id, { attempts: [ledgerAttempt(id)], session: ledgerSession(id) }));
    const text = serializeTaskLedger(ledgerDocument(records));
    const published = await this.#ledgers.store.publishProject(LEDGER_OWNER, LEDGER_PROJECT, null, text);
    // A refused publication stops the test here, before it goes on without its tasks.
    if (!published.ok) throw new Error(published.code);
  }

  /** Another process takes over the same data. */
  restart(ports: Partial<AgentWorkspaceLeasePorts> = {}): void {
    // The ports given here win over the usual ones and hold for this restart only. The leases go
    // first, since `#compose` takes the host from them.
    this.leases.restart({ ...this.#leasePorts(), ...ports });
    this.orchestration = this.#compose();
  }

  /**
   * Plays one whole turn: prepare, start, the work, finish. The changes have to be made inside
   * `work`, between start and finish, to be reviewed as this turn's. Answers undefined when no
   * group was recorded, and if the work throws, the turn is left unfinished.
   */
  async turn(work: () => unknown, task = 'task'): Promise<AgentReviewGroup | undefined> {
    this.#turns += 1;
    const { turns } = this.orchestration;
    const binding = this.binding(task);
    const turnId = `turn-${this.#turns}`;
    await turns.prepare(binding);
    await turns.start(binding, turnId);
    await work();
    await turns.finish(binding, turnId);
    return this.groups().find((group) => group.turnId === turnId);
  }

  binding(task = 'task'): AttemptIdentity & Parameters<SessionOrchestrationComposition['turns']['prepare']>[0] {
    // Built by the same helper as the sessions in `begin`, so the binding fits the ledger's record
    // of that task.
    return ledgerSession(task);
  }

  groups(): readonly AgentReviewGroup[] {
    return this.bridge.reviews.list(LEDGER_OWNER, LEDGER_PROJECT);
  }

  async call<Value = unknown>(operation: AgentSessionReviewOperation, request: object): Promise<Value> {
    const reply = await this.orchestration.call(operation, { ...request }, this.caller);
    // The type is only asserted, so a test has to check the value itself.
    return reply.value as Value;
  }

  /** What names a reviewed turn in a request. */
  named({ id }: Pick<AgentReviewGroup, 'id'>) {
    // Looks the group up again, so the revision is the current one and not that of the argument: a
    // group kept from revision 1 gives 2 after one decision. An id that the ledger doesn't have
    // fails at the destructuring below.
    const group = this.groups().find((each) => each.id === id)!;
    const { taskId, attemptId, generation, turnId, sessionId, revision } = group;
    return { taskId, attemptId, generation, turnId, sessionId, id, revision };
  }

  turnOf(group: Pick<AgentReviewGroup, 'id'>) {
    // A restore names the turn without id and revision, as the token from the preview goes along
    // instead.
    const { id: _id, revision: _revision, ...turn } = this.named(group);
    return turn;
  }

  async restore(group: Pick<AgentReviewGroup, 'id'>): Promise<void> {
    // Each restore takes a fresh preview, because its token is what the second call needs.
    const { token } = await this.call<{ token: string }>('checkpointPreview', this.named(group));
    await this.call('checkpointRestore', { ...this.turnOf(group), token });
  }

  reject(group: Pick<AgentReviewGroup, 'id'>, file: string, ...hunkIds: readonly string[]): Promise<unknown> {
    const selections = [{ path: file, hunkIds }];
    return this.call('reviewHunks', { ...this.named(group), decision: 'reject', selections });
  }

  file(name: string): string {
    return path.join(this.leases.origin.root, name);
  }

  write(name: string, content: string | Uint8Array, mode?: number): void {
    this.leases.origin.write(name, content);
    // Set after the write, so the mode is exact whatever the process's umask is.
    if (mode !== undefined) chmodSync(this.file(name), mode);
  }

  remove(name: string): void {
    // Not recursive, so a folder is refused. A symbolic link is removed itself and its target
    // stays.
    rmSync(this.file(name));
  }

  /** Every file with its bytes and whether it may be run. */
  tree(root = this.leases.origin.root): Readonly<Record<string, string>> {
    // Leaves out what lies in `.git` but keeps names such as `.gitignore`. Folders and links are
    // dropped below, so an empty folder makes no difference between two trees.
    const names = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) => !name.startsWith('.git/'));
    const files = names.filter((name) => name !== '.git' && lstatSync(path.join(root, name)).isFile()).sort();
    return Object.fromEntries(
      files.map((name) => {
        const file = path.join(root, name);
        const mode = (lstatSync(file).mode & 0o100) === 0 ? '' : ' x';
        // Latin-1 gives one character for each byte, so even files that are no text compare
        // exactly. The owner's execute bit is appended: `go\n` with mode 0o755 reads `go\n x`.
        return [name, readFileSync(file).toString('latin1') + mode];
      }),
    );
  }

  /** Every symbolic link with where it leads. */
  links(): Readonly<Record<string, string>> {
    const { root } = this.leases.origin;
    // Any path that begins with `.git` is left out here, `.gitignore` included.
    const names = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) => !name.startsWith('.git'));
    const links = names.filter((name) => lstatSync(path.join(root, name)).isSymbolicLink());
    return Object.fromEntries(links.sort().map((name) => [name, readlinkSync(path.join(root, name))]));
  }

  journals(): readonly string[] {
    const folder = path.join(this.leases.storeRoot, 'reviews');
    return existsSync(folder) ? readdirSync(folder) : [];
  }

  /**
   * Each read makes a new caller with a signal of its own that is never aborted. The sender is
   * left out, which the type of the constant allows and the cast at the end covers.
   */
  get caller(): CapturedSessionCaller {
    const caller: Omit<CapturedSessionCaller, 'sender'> = {
      ownerId: LEDGER_OWNER,
      projectKey: LEDGER_PROJECT,
      windowId: 1,
      installationId: 'installation-1',
      windowOwnerId: 'window-1',
      projectRoot: this.leases.origin.root,
      signal: new AbortController().signal,
      run: (work) => work(),
      // Reads the field on each call, so a test that replaces `assertCurrent` also reaches callers
      // handed out earlier.
      assertCurrent: () => this.assertCurrent(),
    };
    return caller as CapturedSessionCaller;
  }

  #leasePorts(): Partial<AgentWorkspaceLeasePorts> {
    // Lets the leases ask the ledger whether the change of groups that belongs to a receipt took
    // place. The bridge is read late, because this runs in the constructor before any receipt is
    // judged.
    return { publicationOutcome: (receipt) => resolveReviewPublication(receipt, this.bridge.reviews) };
  }

  #compose(): SessionOrchestrationComposition {
    const { origin, storeRoot, host } = this.leases;
    // The ports of the constructor are spread last and replace these defaults whole: a `core`
    // given there has to bring all of its members.
    return createAgentSessionOrchestrationComposition({
      core: {
        captureCaller: () => this.caller as StartedSessionCaller,
        currentCaller: () => this.caller,
        // Joins are only recorded, for tests to look at in `joined`.
        joinSessions: async ({ id }) => void this.joined.push(id),
        refreshAttention: () => {},
      },
      ledger: this.bridge,
      content: this.#content.store,
      leases: host,
      capacity: { reserveSnapshot: () => Promise.reject(new Error('Leases have snapshots')) },
      history: this.history,
      // The same folder that `journals` lists, so a test can see whether one was left over.
      journalFile: (_group, key) => path.join(storeRoot, 'reviews', `${key}.json`),
      // Worked out on each call, so the base revision follows a commit made during the test.
      project: async () => ({
        originRoot: origin.root,
        workspaceId: 'workspace',
        baseRevision: `git:${runGit(origin.root, 'rev-parse', 'HEAD')}`,
        readScope: ['**'],
        writePolicy: OPEN_POLICY,
      }),
      resolveFileScope: (_caller, _root, name) => ({ workspaceId: 'workspace', path: name }),
      actionWorkstreamIdentity: () => {
        throw new Error('workstream_action_receipt_invalid');
      },
      publishLease: (_caller, leaseId) => ({ handle: leaseId, revision: '1' }),
      // Confirms without asking. A test that needs a refusal passes its own port.
      confirmReview: () => true,
      report: (code) => void this.reports.push(code),
      ...this.#ports,
    });
  }
}
