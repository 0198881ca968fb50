/*
 * Completes an attach configuration by asking for what it leaves open, first the process and then
 * the port. The order matters, because a chosen process can make the question for a port needless.
 * After each answer the start is checked again, and undefined ends the chain quietly, while an
 * answer that cannot be used throws an error with a translated text.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { DebugAttachProcess, DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugPick } from '../contract.ts';

const NODE_TYPES: ReadonlySet<string> = new Set(['node', 'pwa-node', 'js-debug']);
const PYTHON_TYPES: ReadonlySet<string> = new Set(['debugpy', 'python']);
const PORT_QUESTIONS: ReadonlySet<unknown> = new Set(['${command:pickPort}', '${input:port}']);

export interface AttachPorts {
  readonly processes: () => Promise<readonly DebugAttachProcess[]>;
  /** Whether the start is still wanted. */
  readonly current: () => boolean;
  readonly pick: DebugPick;
  readonly port?: ((defaultPort: string) => Promise<string | undefined>) | undefined;
}

/** Asks for the process or port that an attach leaves open. Undefined when the person or the start gave up. */
export async function resolveAttachConfiguration(
  configuration: DebugLaunchConfiguration,
  ports: AttachPorts,
): Promise<DebugLaunchConfiguration | undefined> {
  if (configuration.request !== 'attach') return configuration;
  // Works on a copy, so the configuration that was passed in keeps its placeholders.
  const withProcess = await completeProcess(structuredClone(configuration), ports);
  return withProcess && completePort(withProcess, ports);
}

async function completeProcess(
  configuration: DebugLaunchConfiguration,
  { current, pick, processes }: AttachPorts,
): Promise<DebugLaunchConfiguration | undefined> {
  if (configuration['processId'] !== '${command:pickProcess}') return configuration;
  const rows = await processes();
  if (!current()) return undefined;
  const items = rows.map(({ id, name }) => ({ id: String(id), label: name, description: `PID ${id}` }));
  const picked = await pick(items, t('debug.attachPickProcess'));
  if (picked === undefined || !current()) return undefined;
  const row = rows.find(({ id }) => String(id) === picked);
  if (!row) throw new Error(t('debug.processGone'));
  // The Node.js types get the id as text, such as '4242', and the others as the number 4242.
  return { ...configuration, processId: NODE_TYPES.has(configuration.type) ? picked : row.id };
}

async function completePort(
  configuration: DebugLaunchConfiguration,
  ports: AttachPorts,
): Promise<DebugLaunchConfiguration | undefined> {
  const { type, processId } = configuration;
  const connect = isPlainRecord(configuration['connect']) ? configuration['connect'] : undefined;
  const configured = connect?.['port'] ?? configuration['port'];
  const isPython = PYTHON_TYPES.has(type);
  // Only the Node.js and Python types are asked without a placeholder; another type without a
  // target is passed on unchanged.
  const hasNoTarget = processId == null && configured == null && (isPython || NODE_TYPES.has(type));
  if (!PORT_QUESTIONS.has(configured) && !hasNoTarget) return configuration;

  if (!ports.port) throw new Error(t('debug.attachNeedsTarget'));
  const answer = await ports.port(isPython ? '5678' : '9229');
  if (answer === undefined || !ports.current()) return undefined;
  // ' 9229 ' gives 9229, since `Number` ignores the spaces too. 'abc' gives 0 and '70000' stays
  // 70000, and both fail the range test below.
  const port = /^\d{1,5}$/.test(answer.trim()) ? Number(answer) : 0;
  if (port < 1 || port > 65_535) throw new Error(t('debug.attachPortInvalid'));
  if (!connect && !isPython) return { ...configuration, port };
  // The question must not reach the adapter beside its answer.
  const { port: _asked, ...rest } = configuration;
  const kept = PORT_QUESTIONS.has(_asked) ? (rest as DebugLaunchConfiguration) : configuration;
  return { ...kept, connect: { ...(connect ?? { host: '127.0.0.1' }), port } };
}
