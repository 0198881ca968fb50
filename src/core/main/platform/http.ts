import type { Agent as HttpAgent } from 'node:http';

/** Node's HTTP. An `import` of the module would also load a whole other HTTP client, which holds the host for long. */
export const { Agent, createServer, request, validateHeaderValue } = process.getBuiltinModule('node:http');
export type Agent = HttpAgent;
