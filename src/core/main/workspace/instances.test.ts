import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { useFileLeaseDirectory } from '../filesystem/durable/lease-file.ts';
import { ApplicationInstances } from './instances.ts';

test('a window lives as long as its process and itself', () => {
  const directory = mkdtempSync(path.join(tmpdir(), 'vorn-instances-'));
  useFileLeaseDirectory(path.join(directory, 'leases'));
  const one = new ApplicationInstances(directory, (id) => id === '1');
  const two = new ApplicationInstances(directory, () => true);
  expect([one.isAlive(one.ownerOf('1')), one.isAlive(one.ownerOf('2'))]).toEqual([true, false]);
  const owner = two.ownerOf('1');
  expect([one.isAlive(owner), one.isAlive('..'), one.isAlive('../leases')]).toEqual([true, false, false]);

  const copied = mkdtempSync(path.join(tmpdir(), 'vorn-instances-'));
  cpSync(directory, copied, { recursive: true });
  useFileLeaseDirectory(path.join(copied, 'leases'));
  const copy = new ApplicationInstances(copied, () => true);
  expect(copy.isAlive(owner)).toBe(true);
  useFileLeaseDirectory(path.join(directory, 'leases'));
  two.dispose();
  expect(copy.isAlive(owner)).toBe(false);
  copy.dispose();
  rmSync(copied, { recursive: true });
  expect(one.isAlive(owner)).toBe(false);
  one.dispose();
  rmSync(directory, { recursive: true });
});
