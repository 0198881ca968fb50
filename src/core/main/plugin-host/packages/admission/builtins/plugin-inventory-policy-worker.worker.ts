/** Verifies one builtin inventory away from the host's event loop. */
import { parentPort } from 'node:worker_threads';

parentPort?.once('message', ({ raw, signature, policy, key }: InventoryPolicyTask) => {
  parentPort?.postMessage({ key, value: verifyBuiltinPackageInventory(raw, signature, policy) });
});
