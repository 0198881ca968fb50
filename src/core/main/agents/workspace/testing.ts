/** A host of leases over a real repository, which can be ended and started anew. */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import type { LeaseAnswer, LeaseOpenRequest, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import type { VisibleReviewPrompt } from '../containment/review/change-review.ts';
import { OPEN_POLICY, runGit, TestOrigin } from '../containment/snapshot/testing.ts';
import { personGit } from './delivery/person-git.ts';
import { type AgentWorkspaceLeasePorts, AgentWorkspaceLeaseHost } from './host.ts';
import { OWNER } from './kills/reviewed-lease.ts';

export { OWNER };

/**
 * Keeps the detail beside the code, so that a failed test shows why the lease was refused.
 */
export function valueOf<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw new Error(`${answer.code}: ${answer.detail}`);
  return answer.value;
}

/**
 * The repository and the store outlive a host. Only the host field is replaced, so a new host
 * finds the leases that the last one left in the store.
 */
export class TestLeases {
  readonly origin: TestOrigin;
  readonly storeRoot: string;
  readonly #ports: Partial<AgentWorkspaceLeasePorts>;
  host: AgentWorkspaceLeaseHost;

  constructor(
    files: Readonly<Record<string, string | Uint8Array>>,
    ports: Partial<AgentWorkspaceLeasePorts> = {},
    folder?: string,
  ) {
    this.origin = new TestOrigin(files, folder);
    this.storeRoot = path.join(this.origin.folder, 'agent-workspaces');
    mkdirSync(this.storeRoot, { recursive: true });
    this.#ports = ports;
    // Comes after the store and the ports are set, because start reads both.
    this.host = this.start();
    // The field is read when the test ends, so this disposes the host of the last restart. A
    // second host made with start directly is left to the test.
    onTestFinished(() => this.host.dispose());
  }

  /** Another host on the same leases. It finds free only those that the first has let go. */
  start(ports: Partial<AgentWorkspaceLeasePorts> = {}): AgentWorkspaceLeaseHost {
    // Git takes its identity from these numbered variables, and HOME points into the test's
    // folder, so the settings of whoever runs the tests don't come in through the home directory.
    const identity = { GIT_CONFIG_COUNT: '2', GIT_CONFIG_KEY_0: 'user.name', GIT_CONFIG_VALUE_0: 'Ann' };
    const email = { GIT_CONFIG_KEY_1: 'user.email', GIT_CONFIG_VALUE_1: 'ann@example.org' };
    // Later spreads win: the ports of this call replace those of the constructor, which replace
    // the defaults.
    return new AgentWorkspaceLeaseHost({
      storeRoot: this.storeRoot,
      git: this.origin.git,
      person: personGit(
        () => '/usr/bin/git',
        () => ({
          PATH: process.env['PATH'] ?? '',
          HOME: this.origin.folder,
          ...identity,
          ...email,
        }),
      ),
      // A failed recovery throws here instead of being passed over quietly.
      reportFailure(leaseId, error) {
        throw new Error(`The recovery of ${leaseId} failed`, { cause: error });
      },
      ...this.#ports,
      ...ports,
    });
  }

  /** The process has died; another takes over. */
  restart(ports: Partial<AgentWorkspaceLeasePorts> = {}): AgentWorkspaceLeaseHost {
    // Disposed first, since the next host can take only leases that have been let go.
    this.host.dispose();
    this.host = this.start(ports);
    return this.host;
  }

  async open(request: Partial<LeaseOpenRequest> = {}): Promise<LeaseView> {
    const { root } = this.origin;
    // The request is spread last, so a test names only what differs. Without a policy of its own,
    // a read-only request gets null.
    const answer = await this.host.open(
      OWNER,
      { originRoot: root, workspaceId: 'workspace' },
      {
        taskId: 'task',
        attemptId: 'attempt',
        mode: 'isolated',
        baseRevision: `git:${runGit(root, 'rev-parse', 'HEAD')}`,
        automation: false,
        writePolicy: request.mode === 'read-only' ? null : OPEN_POLICY,
        ...request,
      },
    );
    return valueOf(answer);
  }

  async workspaceOf(leaseId: string): Promise<string> {
    return valueOf(await this.host.runtimeDirectory(OWNER, leaseId)).directory;
  }

  async apply(
    view: LeaseView,
    confirmVisibleReview: VisibleReviewPrompt = () => true,
  ): Promise<LeaseAnswer<LeaseView>> {
    const { leaseId, revision, review } = view;
    // The view must come from a finished scan, or it has no review to take the digest from. The
    // key follows the revision: applying the same view of revision 3 twice sends "apply-3" both
    // times.
    const reviewed = { revision, reviewedDigest: review!.changeSetDigest, idempotencyKey: `apply-${revision}` };
    return await this.host.apply(OWNER, leaseId, reviewed, { confirmVisibleReview });
  }
}
