/*
 * Runs several instances in one process, over a temporary profile and a copy of it, to check which
 * leases each one sees and when the lease files go.
 */
import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { useFileLeaseDirectory } from '../filesystem/durable/lease-file.ts';
import { ApplicationInstances } from './instances.ts';

test('a window lives as long as its process and itself, and leaves nothing', async () => {
  const directory = mkdtempSync(path.join(tmpdir(), 'vorn-instances-'));
  useFileLeaseDirectory(path.join(directory, 'leases'));
  const one = new ApplicationInstances(directory, (id) => id === '1');
  const two = new ApplicationInstances(directory, () => true);
  expect([one.isAlive(one.ownerOf('1')), one.isAlive(one.ownerOf('2'))]).toEqual([true, false]);
  const owner = two.ownerOf('1');
  // For an owner of another instance only the lease counts: the window callback is asked just
  // about an instance's own windows.
  expect(one.isAlive(owner)).toBe(true);
  const copied = mkdtempSync(path.join(tmpdir(), 'vorn-instances-'));
  cpSync(directory, copied, { recursive: true });
  const copies = [1, 2].map(() => new ApplicationInstances(copied, () => true));
  // The copy brought the list of lease places along, so both copies also look into the original
  // directory, while `one` has no entry for theirs.
  expect([...copies.map((copy) => copy.isAlive(owner)), one.isAlive(copies[0]!.id)]).toEqual([true, true, false]);
  two.dispose();
  expect([one, ...copies].map((each) => each.isAlive(owner))).toEqual([false, false, false]);
  for (const copy of copies) copy.dispose();
  rmSync(copied, { recursive: true });
  // Of a process that was killed.
  const killed = path.join(directory, 'instances', crypto.randomUUID());
  writeFileSync(killed, '');
  // The file is new, so the default age spares it; with 0 only a held lease protects a file, as
  // that of `one` does.
  await one.forgetDead();
  expect(existsSync(killed)).toBe(true);
  await one.forgetDead(0);
  expect([existsSync(killed), one.isAlive(one.id), readdirSync(path.dirname(killed))]).toEqual([false, true, [one.id]]);
  one.dispose();
  expect(readdirSync(path.dirname(killed))).toEqual([]);
  rmSync(directory, { recursive: true });
});
