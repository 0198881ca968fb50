/*
 * Builds a whole world for download tests: a local server, a test clock, and `PluginHttpTransfers`
 * with its registries and journal below a temporary folder. The helpers it returns share that
 * state. A test makes a transfer, starts it itself and then calls `end`, which returns at once for
 * a transfer that isn't running.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import type { PluginHttpTransferOptions } from '#contracts/plugin-api/http/request-options.ts';
import type { PluginHttpOriginScope } from '#contracts/plugin-api/http/scopes.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { PluginResourceRegistry } from '../../../resources/registry.ts';
import { PluginTargetRegistry } from '../../../resources/targets/registry.ts';
import { createPluginTransferResources } from '../../../resources/transfer-resources.ts';
import { createHttpSlots, PluginSecretLeases } from '../../../secrets/leases.ts';
import { startTestServer } from '../testing.ts';
import { HttpTransferTempJournal } from './temporary-files.ts';
import { PluginHttpTransfers } from './transfers.ts';

export const MINUTE = 60_000;
export const holder = { ownerId: 'window', pluginId: 'notes' };
/**
 * Three MiB and seven bytes, so that the body takes several writes of one MiB and leaves a rest
 * for the last flush.
 */
export const CONTENT = randomBytes(3 * 1024 * 1024 + 7);
/** The host's instances, of which these still run. */
export const instances = (id: string, alive: readonly string[] = ['me']) => ({
  claim: <Row extends object>(row: Row) => ({ ...row, instance: id }),
  abandoned: <Row extends { instance?: string }>(rows: readonly Row[]) =>
    rows.filter(({ instance = '' }) => !alive.includes(instance)),
});

/** Downloads of a plugin from a server of its own, below a folder. */
export async function startTransfers(
  answer?: Parameters<typeof startTestServer>[0],
  folder = temporaryFolder(),
  destination = path.join(folder, 'saved.bin'),
) {
  const server = await startTestServer(answer ?? ((_request, response) => response.end(CONTENT)));
  const clock = createTestClock();
  const targets = new PluginTargetRegistry(() => clock.now());
  const registry = new PluginResourceRegistry(() => path.join(folder, 'spool'));
  const journalFile = path.join(folder, 'journal.json');
  const journal = new HttpTransferTempJournal(journalFile, instances('me'));
  const slots = createHttpSlots();
  const transfers = new PluginHttpTransfers({
    journal,
    directory: path.join(folder, 'unfinished'),
    leases: new PluginSecretLeases(),
    // Slots are counted by owner, so the plugins of one window share them.
    takeSlot: ({ ownerId }) => slots(ownerId),
    targets,
    resources: createPluginTransferResources(registry, (id) => id),
    clock,
  });
  // Kept in an object so that a test can withdraw the grant after a transfer was made, since
  // `grantedOrigins` reads it anew at each call.
  const origins = { granted: [server.origin] as readonly string[] };
  // The time-outs of one minute are the longest that a test gets, as options can only shorten
  // them.
  const scope: PluginHttpOriginScope = {
    id: 'api',
    allowUserOrigins: true,
    largeDownload: { maxBytes: 2 ** 30, idleTimeoutMs: MINUTE, totalTimeoutMs: MINUTE },
    requestSecretSlots: [
      { id: 'key', kind: 'utf8-text', placement: { type: 'header', name: 'x-api-key', scheme: 'raw' } },
    ],
  };
  // Aborting it ends the transfers made with `control`, as the end of a plugin's session does.
  const session = new AbortController();
  const control = { signal: session.signal, assertCurrent() {} };
  const request = (options: PluginHttpTransferOptions = {}) => ({
    ...holder,
    scope,
    tier: 'standard' as const,
    grantedOrigins: () => origins.granted,
    url: `${server.origin}/data.bin`,
    options,
    policy: { privateHttp: [server.target] },
    // The secret has this value whatever a test binds to the slot.
    resolve: () => 'sesame-key',
    control,
  });
  const create = (options?: PluginHttpTransferOptions) => {
    // Each call mints a new target for the same file, so one test can make several transfers into
    // it.
    const target = targets.mintSaveTargetUnchecked(holder.ownerId, holder.pluginId, destination);
    return transfers.create(request(options), target, (file) => file).transfer;
  };
  const end = async (ref: unknown) => {
    let view = transfers.snapshot(holder, ref);
    // Passing the revision last seen means that a change between two rounds isn't missed, as
    // `watch` then answers at once.
    while (view.state === 'running') view = await transfers.watch(holder, ref, view.revision, control);
    return view;
  };
  // Looks through the subfolders too, and so finds the partial files of saved downloads and of
  // resources alike.
  const left = () =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.part'));
  return {
    server,
    folder,
    clock,
    targets,
    registry,
    journal,
    journalFile,
    transfers,
    origins,
    session,
    control,
    request,
    destination,
    create,
    end,
    left,
  };
}
