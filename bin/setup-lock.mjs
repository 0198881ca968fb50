import { mkdtempSync, readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const POLL_MS = 200;
/** The holder shows every so often that it is alive, since the number of a dead process may be another's now. */
const SIGN_OF_LIFE_MS = 2_000;
const SILENCE_MS = 30_000;

/**
 * Runs `work` while no other process does so for the same lock. The lock is a folder with one file, named after
 * the process that holds it: renaming a folder or a file succeeds for one process only.
 */
export async function withSetupLock(lock, work) {
  const own = String(process.pid);
  await acquire(lock, own);
  const signOfLife = setInterval(() => touch(join(lock, own)), SIGN_OF_LIFE_MS);
  try {
    return await work();
  } finally {
    clearInterval(signOfLife);
    rmSync(lock, { recursive: true, force: true });
  }
}

async function acquire(lock, own) {
  let announced = false;
  let seen = { owner: '', sign: 0, since: 0 };
  while (!take(lock, own)) {
    const owner = ownerOf(lock);
    const sign = owner ? (statSync(join(lock, owner), { throwIfNoEntry: false })?.mtimeMs ?? 0) : 0;
    if (owner !== seen.owner || sign !== seen.sign) seen = { owner, sign, since: performance.now() };
    const isGone = owner && (!isRunning(Number(owner)) || performance.now() - seen.since > SILENCE_MS);
    if (isGone && succeeds(() => renameSync(join(lock, owner), join(lock, own)))) return touch(join(lock, own));
    if (!announced) process.stderr.write('Another start is setting up; waiting for it …\n');
    announced = true;
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
}

function take(lock, own) {
  const prepared = mkdtempSync(`${lock}.`);
  writeFileSync(join(prepared, own), '');
  const taken = succeeds(() => renameSync(prepared, lock));
  if (!taken) rmSync(prepared, { recursive: true, force: true });
  return taken;
}

function ownerOf(lock) {
  try {
    return readdirSync(lock)[0] ?? '';
  } catch {
    return '';
  }
}

function isRunning(processId) {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}

function touch(file) {
  const now = new Date();
  succeeds(() => utimesSync(file, now, now));
}

function succeeds(action) {
  try {
    action();
    return true;
  } catch {
    return false;
  }
}
