/** The part of the sample in which the person reviews what the agents' turns changed, and delivers workstreams. */
import type { Call } from '../client.ts';
import { h, type ViewNode } from '../view-builder.ts';
import type { Attempt } from './ledger.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;
type Service = (operation: string, input?: object) => Promise<Loose>;
type Button = (label: string, work: (call: Call) => Promise<unknown>) => ViewNode;

/**
 * Splits a group into the five members that name its turn and the same with the review's own `id`
 * and `revision`. Other members, such as `files` and `status`, are left out.
 */
const named = ({ taskId, attemptId, generation, turnId, sessionId, id, revision }: Loose) => {
  const turn = { taskId, attemptId, generation, turnId, sessionId };
  return { turn, review: { ...turn, id, revision } };
};

/** By which tasks name the open project. */
export async function workspaceIdOf(call: Call, service: Service): Promise<string> {
  // Takes the first root only.
  const [rootRef] = await call('workspace.roots');
  return (await service('fileSessions', { rootRef, path: 'any' })).workspaceId;
}

/** A copy of the project for the attempt alone; more may join it later. */
export async function createWorkstream(service: Service, attempt: Attempt): Promise<string> {
  const id = `stream-${crypto.randomUUID()}`;
  await service('workstreamCreate', { id, ...attempt });
  return id;
}

/**
 * Previews first, because the restoring needs the preview's token. Any conflict throws before a
 * file is touched, with the conflicts joined by commas in the message.
 */
export async function restore(service: Service, group: Loose): Promise<void> {
  const { turn, review } = named(group);
  const { token, conflicts } = await service('checkpointPreview', review);
  if (conflicts.length > 0) throw new Error(`changed since: ${conflicts.join()}`);
  await service('checkpointRestore', { ...turn, token });
}

/** The turns of a task in their order, with a button for everything that can be done about them. */
export function reviewNodes(groups: readonly Loose[], service: Service, button: Button): ViewNode[] {
  return groups.flatMap((group, index) => {
    const { review } = named(group);
    // One flat list over all files, each pending hunk with its file's path, since a rejection must
    // name both. Hunks already decided get no button.
    const hunks = group.files.flatMap(({ path, hunks: own }: Loose) =>
      own.filter(({ status }: Loose) => status === 'pending').map(({ id }: Loose) => ({ path, id })),
    );
    const reject = ({ path, id }: Loose): ViewNode =>
      button(`Reject ${index + 1} ${id}`, () =>
        service('reviewHunks', { ...review, decision: 'reject', selections: [{ path, hunkIds: [id] }] }),
      );
    // A restored or unavailable turn keeps its line of text but loses its buttons, those for
    // single hunks too.
    const isOpen = !['restored', 'unavailable'].includes(group.status);
    return [
      h('p', {}, `Turn ${index + 1}: ${group.status} ${group.reasonCode ?? ''}`),
      ...(isOpen ? [...hunks.map(reject), button(`Restore ${index + 1}`, () => restore(service, group))] : []),
    ];
  });
}

/**
 * The revision comes as a function because it is asked for at each click; the one in `stream` may
 * be older than the nodes.
 */
export function workstreamNodes(
  stream: Loose,
  service: Service,
  button: Button,
  revisionOf: () => Promise<number>,
): ViewNode[] {
  // Called while the buttons are built, it returns the work for the click. Without a branch the
  // target is the working copy.
  const deliver = (branch?: { branch: string; message: string }) => async (): Promise<void> => {
    const at = { id: stream.id, revision: await revisionOf() };
    // Spreading undefined adds nothing, so the member `branch` is there only for a delivery to a
    // branch, and then holds the name and the message together.
    const { review, branchProposal } = await service('workstreamReview', { ...at, ...(branch && { branch }) });
    const { leaseRevision, digest } = review;
    // The proposal is spread last, so its members win over the name and message given here.
    const target = branch ? { kind: 'branch', ...branch, ...branchProposal } : { kind: 'working-copy' };
    // Uses the same `at` as the review, so both steps speak of one revision, together with the
    // lease and digest the review answered. The key is new for each click.
    await service('workstreamDeliver', { ...at, review: { leaseRevision, digest, key: crypto.randomUUID() }, target });
  };
  // Two steps in fixed order: the first yields the token that the second must hand back, both for
  // the same revision.
  const discard = async (): Promise<void> => {
    const at = { id: stream.id, revision: await revisionOf() };
    const { token } = await service('workstreamReviewDiscard', at);
    await service('workstreamDiscard', { ...at, token });
  };
  return [
    h('p', {}, `Workstream: ${stream.state}`),
    button('Deliver', deliver()),
    button('Deliver to a branch', deliver({ branch: `agent/${stream.id}`, message: 'Work of agents' })),
    button('Discard', discard),
  ];
}
