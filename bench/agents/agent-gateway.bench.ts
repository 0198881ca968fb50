/*
 * Times the same echo call over two ways, through the application's gateway and straight to a
 * small server in a process of its own, and compares them. Both clients stay connected for all
 * rounds, so starting and connecting are not part of the time.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { freePort } from '#test/driver/free-port.ts';
import { AgentPanel, connectAgent } from '#test/plugins/agent/outside.ts';
import { bundleAgentPlugin } from '#test/plugins/agent/package.ts';
import { middle, type Bench } from '../support/harness.ts';

const CALLS = 50;

/**
 * Calls one after another, never two at once, and gives the middle of 50 times, so a few slow
 * calls hardly move the result.
 */
async function callTime(agent: Client): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < CALLS; count += 1) {
    const start = performance.now();
    await agent.callTool({ name: 'echo', arguments: { text: 'tea' } });
    times.push(performance.now() - start);
  }
  return middle(times);
}

/** The whole way of an outside agent's call: the gateway, the host, the plugin in its container, and back. */
const bench: Bench = async (compare) => {
  const port = await freePort();
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), port);
  const bare = spawn(process.execPath, [join(import.meta.dirname, '../support/bare-mcp-server.ts')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  try {
    // The server's first output is the port it listens on. Number() further down turns the buffer
    // into text and ignores the line end.
    const [line] = await once(bare.stdout, 'data');
    // Disposed when the try block is left, thus before the bare server is killed.
    await using application = await startApplication({ folder: makeFolder(), builtinPackages: [sample] });
    const panel = await new AgentPanel(application.page).open();
    await panel.press('Start gateway');
    // The token is read and the agent connected only after the panel says that the gateway serves.
    await panel.says('Gateway', 'serving');
    const agent = await connectAgent(port, await panel.token('full'));
    const beside = await connectAgent(Number(line), 'any');
    await compare({
      name: 'an outside agent’s call of an echo tool',
      run: () => callTime(agent),
      peer: { name: 'the same client at a bare server', run: () => callTime(beside) },
      atMost: { ratio: 8 },
    });
    await Promise.all([agent.close(), beside.close()]);
  } finally {
    bare.kill();
  }
};
export default bench;
