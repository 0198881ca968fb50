/*
 * Builds the fixtures of the transfer tests: application instances that can be made to die, a
 * resolver that maps handles to files in a folder, and a broker wired to both. The instances share
 * one set of living ids, so whatever one of them claimed is abandoned for the others as soon as it
 * dies.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { PluginTransferBroker, type TransferBrokerOptions } from './broker.ts';
import type { TransferResolver } from './contract.ts';

export const ref = (handle: string) => ({ handle, revision: '1' });
const INSTANCES = { alive: new Set<string>() };

/** A process of the profile, until it dies. */
export function startInstance(id: string) {
  const { alive } = INSTANCES;
  alive.add(id);
  return {
    claim: <Row extends object>(row: Row) => ({ ...row, instance: id }),
    // Judges by the shared set, so a restarted instance sees what its dead predecessor claimed.
    abandoned: <Row extends { instance?: string | undefined }>(rows: readonly Row[]) =>
      rows.filter(({ instance = '' }) => !alive.has(instance)),
    die: () => void alive.delete(id),
  };
}

/** Files are their own refs: the handle is the name below the folder. */
export function folderResolver(folder: string): TransferResolver {
  const fileOf = ({ handle }: { readonly handle: string }): string => path.join(folder, handle);
  return {
    source: (source) => ({ path: fileOf(source), key: `picked:${source.handle}` }),
    target: (target) => ({ path: fileOf(target), key: `save:${target.handle}` }),
    spendTarget() {},
    completeTarget: (target) => target,
    authorizeWrite: (file) => file,
  };
}

export function startBroker(folder = temporaryFolder(), options: Partial<TransferBrokerOptions> = {}) {
  const files = path.join(folder, 'files');
  mkdirSync(files, { recursive: true });
  // The random id keeps brokers of the same test run apart in the shared set.
  const instance = startInstance(`i${Math.random()}`);
  const broker = new PluginTransferBroker({
    journalPath: path.join(folder, 'journal/transfers.json'),
    instances: instance,
    ...options,
  });
  // `more` is spread last, so a test can replace the generation, the plugin id or the resolver.
  const bind = (slots: Parameters<PluginTransferBroker['bind']>[0]['slots'], more: object = {}) =>
    broker.bind({ generation: 'g', pluginId: 'p', slots, resolver: folderResolver(files), ...more });
  const contents = (): Record<string, string> =>
    Object.fromEntries(readdirSync(files).map((name) => [name, readFileSync(path.join(files, name), 'utf8')]));
  return { folder, files, instance, broker, bind, contents };
}
