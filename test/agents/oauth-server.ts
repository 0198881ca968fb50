/** An MCP server's sign-in on loopback, which lets everybody in at once. */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';

// The SDK's router needs it, and it has no types of its own.
const express = createRequire(import.meta.url)('express') as () => RequestListener & { use(router: unknown): void };

export interface TestOAuthServer extends AsyncDisposable {
  readonly url: string;
  /** The tokens that were given out. */
  readonly tokens: () => string[];
}

export async function startOAuthServer(): Promise<TestOAuthServer> {
  const app = express();
  const server = createServer(app).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const issuerUrl = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const provider = new DemoInMemoryAuthProvider();
  app.use(mcpAuthRouter({ provider, issuerUrl }));
  return {
    url: issuerUrl.href,
    tokens: () => [...(provider as unknown as { readonly tokens: ReadonlyMap<string, unknown> }).tokens.keys()],
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
