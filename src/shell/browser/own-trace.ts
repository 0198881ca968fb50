/**
 * The settings of a trace in which only the browser's own process takes part. The usual trace waits for every page's
 * process at its start and its end, which takes half a minute on a busy machine.
 */
const CATEGORIES = {
  included_categories: ['disabled-by-default-devtools.timeline'],
  record_mode: 'record-until-full',
};
const BUFFER_KB = 4096;

/** Numbers of the members, as the protocol of the settings has them. */
const MEMBER = { buffers: 1, dataSources: 2 };
const SOURCE = { config: 1, producers: 2 };
const CONFIG = { name: 1, targetBuffer: 2, chrome: 101 };
const CHROME = { categories: 1, asJson: 3 };
const BUFFER = { sizeKb: 1 };

function varint(value: number): number[] {
  return value < 0x80 ? [value] : [(value & 0x7f) | 0x80, ...varint(value >>> 7)];
}

function member(id: number, value: number | string | Buffer): Buffer {
  if (typeof value === 'number') return Buffer.from([...varint(id << 3), ...varint(value)]);
  const bytes = Buffer.from(value);
  return Buffer.concat([Buffer.from([...varint((id << 3) | 2), ...varint(bytes.length)]), bytes]);
}

const group = (id: number, ...members: readonly Buffer[]): Buffer => member(id, Buffer.concat(members));

export function ownTraceConfig(browserProcessId: number): string {
  const categories = member(CHROME.categories, JSON.stringify(CATEGORIES));
  const config = group(
    SOURCE.config,
    member(CONFIG.name, 'org.chromium.trace_event'),
    member(CONFIG.targetBuffer, 0),
    group(CONFIG.chrome, categories, member(CHROME.asJson, 1)),
  );
  const source = group(MEMBER.dataSources, config, member(SOURCE.producers, `org.chromium-${browserProcessId}`));
  return Buffer.concat([group(MEMBER.buffers, member(BUFFER.sizeKb, BUFFER_KB)), source]).toString('base64');
}
