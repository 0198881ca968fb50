/**
 * Applies a reviewed lease in a process of its own, which tests kill: `apply-process.ts <store> <project> <digest>`. It
 * tells its two threads that change files, and begins at a line of input.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { once } from 'node:events';
import { listingGit } from '../../containment/apply/testing.ts';
import { OPEN_POLICY } from '../../containment/snapshot/open-policy.ts';
import { LEASE, OWNER, startLeaseHost } from './reviewed-lease.ts';

const [storeRoot = '', originRoot = '', reviewedDigest = ''] = process.argv.slice(2);
// With the first call comes the thread for it.
await stat(originRoot);
const tasks = '/proc/self/task';
const worker = readdirSync(tasks).find((id) => readFileSync(`${tasks}/${id}/comm`, 'utf8').startsWith('libuv-worker'));
process.stdout.write(`${process.pid} ${worker}\n`);
await once(process.stdin, 'data');

const capture = {
  originRoot,
  baseCommit: '',
  readScope: ['**'],
  changePolicy: OPEN_POLICY,
  git: listingGit(originRoot),
};
const host = startLeaseHost(storeRoot, { capture });
const reviewed = { revision: 3, reviewedDigest, idempotencyKey: 'key' };
const answer = await host.apply(OWNER, LEASE, reviewed, { confirmVisibleReview: () => true });
host.dispose();
process.stdout.write(JSON.stringify(answer));
process.exit();
