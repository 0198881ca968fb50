/** Applications on one machine, with the sample package's gateway and real agents' clients. */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import type { GatewayItem } from '#contracts/shared/channels/agents/gateway.ts';
import { freePort } from '#test/driver/free-port.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { spawnDirectly } from '../../../../platform/process/supervised-child.ts';
import { AgentGatewayCredentialOwner } from '../credentials/credential-owner.ts';
import { agentGatewayProjectKey } from '../project-key.ts';
import { gatewayDescriptor, gatewayProfiles, memoryRecord } from '../testing.ts';
import { gatewayJournalStore } from './journal.ts';
import { MachineGatewayService, type MachineGatewayPorts } from './service.ts';

/**
 * All values are milliseconds. The lease lasts fifteen renewal intervals, so a slow test run can
 * miss several renewals before 1500 ms have passed.
 */
const FAST = { pingIntervalMs: 200, renewMs: 100, leaseMs: 1500, followerPollMs: 100, retryMs: 200 };
export const PROJECT = agentGatewayProjectKey('/project')!;
export const OTHER = agentGatewayProjectKey('/other')!;
export const TOOLS = ['echo', 'write'].map((name) => ({ name, description: name, inputSchema: { type: 'object' } }));

/**
 * Keeps the promise and not the text, so that calls made while the first build still runs await
 * that same build. A failed build is remembered too.
 */
let script: Promise<string> | undefined;

async function bundledScript(): Promise<string> {
  // A relative path, which esbuild resolves against the working directory, so the tests have to
  // start at the repository's root.
  const entry = 'test/plugins/agent/sidecars/gateway.ts';
  // With `write: false` the result stays in memory, in `outputFiles`. Everything is bundled
  // because the script later runs from a temporary folder, where its imports would not resolve.
  const bundled = await build({ entryPoints: [entry], write: false, bundle: true, format: 'esm', platform: 'node' });
  return bundled.outputFiles[0]!.text;
}

/** Several applications of one profile on one machine. */
export async function machine() {
  const userData = temporaryFolder();
  const scriptPath = path.join(userData, 'gateway.mjs');
  writeFileSync(scriptPath, await (script ??= bundledScript()));
  const port = await freePort();
  const configured = { setting: 'port', min: 1024, max: 65_535 };
  const profiles = gatewayProfiles({ mode: 'fixed', port, configured });
  const identity = gatewayDescriptor({}, profiles);
  const credentials = new AgentGatewayCredentialOwner(memoryRecord(), identity.launchSlots);
  // Finished before any application exists, since the ports below only peek at the credentials and
  // cannot wait for them.
  await credentials.current();
  const manifest = { nativeProfiles: profiles };
  const reports: string[] = [];
  const started: ReturnType<typeof spawnDirectly>[] = [];
  // Applications of one `machine()` share its folder, port, credentials, `reports` and `started`;
  // only `instanceId` and `changes` tell them apart. `changes` is spread last, so a test can
  // replace any port.
  function application(instanceId: string, changes: Partial<MachineGatewayPorts> = {}) {
    const service = new MachineGatewayService({
      identity,
      timings: FAST,
      journal: gatewayJournalStore(userData),
      instanceId,
      version: () => '1.0.0',
      descriptor: () => ({ asset: identity, assertCurrent() {} }),
      manifest: () => manifest,
      // For a null manifest `isMachinePackageTool` answers false, so by this port no tool counts
      // as the machine's.
      manifestOf: () => null,
      platform: process.platform,
      setting: () => undefined,
      launchSecret: (slot) => credentials.peekLaunchSecret(slot, null),
      prepareLaunch: async () => ({ scriptPath, recheck() {}, onUnexpectedExit() {} }),
      spawn(...program) {
        const child = spawnDirectly(...program);
        started.push(child);
        return child;
      },
      // Only window "b" of application "two" has the other project: ("b", "one") and ("a", "two")
      // both give PROJECT.
      projectOf: (windowId) => (windowId === 'b' && instanceId === 'two' ? OTHER : PROJECT),
      projectCredentials: credentials,
      credentialGeneration: () => credentials.peek()?.sourceGeneration ?? null,
      report: ({ code }) => reports.push(code),
      ...changes,
    });
    onTestFinished(() => service.shutdown());
    return service;
  }
  return { port, credentials, application, reports, started, userData };
}

export async function connectAgent(port: number, token: string): Promise<Client> {
  const client = new Client({ name: 'test', version: '1' });
  const headers = { authorization: `Bearer ${token}` };
  await client.connect(
    // The SDK's own types disagree under exact optional members.
    new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${port}/mcp`), { requestInit: { headers } }) as never,
  );
  return client;
}

/** Answers a window's calls with what they carried, until it is stopped. */
export function serve(
  service: MachineGatewayService,
  windowId: string,
  routes?: { result(windowId: string, id: string, response: unknown): Promise<boolean> | null },
) {
  const items: GatewayItem[] = [];
  let isOn = true;
  const run = async (): Promise<void> => {
    for (let revision = 0; isOn;) {
      // Handing back the last revision seen makes the call wait for something newer. After
      // revision 3 it returns early only for an item or for revision 4, otherwise after 500 ms.
      const { projection, items: next } = await service.next(windowId, revision, 500);
      ({ revision } = projection);
      for (const item of next) {
        items.push(item);
        // A call with "wait" anywhere in its arguments is recorded but not answered, which lets a
        // test keep a call pending.
        if (item.kind !== 'call' || item.argsJson.includes('wait')) continue;
        const answer = { content: [{ type: 'text', text: item.argsJson }] };
        // The service answers only when `routes` is absent or returns null. A promise that
        // resolves to false does not fall back, because `??` sees the promise and not its value.
        await (routes?.result(windowId, item.id, answer) ?? service.result(windowId, item.id, answer));
      }
    }
  };
  void run();
  // Stopping does not interrupt a `next` under way: what that last call brings is still recorded
  // and answered. `items` is the live array, so it can be read while the loop runs.
  return { items, stop: () => void (isOn = false) };
}

export const textOf = (answer: unknown): string => (answer as { content: [{ text: string }] }).content[0].text;
