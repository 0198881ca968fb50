/** Which addresses a plugin's request may connect to. */
import { isIP } from 'node:net';
import type { PluginPrivateHttpTarget } from '#contracts/plugin-api/packages/manifest.ts';

/** The private destinations that the manifest names and the person allowed. */
export interface HttpAddressPolicy {
  readonly privateHttp: readonly PluginPrivateHttpTarget[];
}

export const PUBLIC_NETWORK_ONLY: HttpAddressPolicy = Object.freeze({ privateHttp: Object.freeze([]) });

/** Where cloud machines hand out their credentials. Two of them are public addresses. */
export const BLOCKED_HOSTS: ReadonlySet<string> = new Set([
  'metadata',
  'metadata.google.internal',
  'metadata.goog',
  '169.254.169.254',
  '100.100.100.200',
  '168.63.129.16',
  '192.0.0.192',
]);

const NO_BYTE = /^(?:0|[1-9]\d{0,2})$/;

function quadBytes(text: string): readonly number[] | null {
  const parts = text.split('.');
  const bytes = parts.map(Number);
  return parts.length === 4 && parts.every((part) => NO_BYTE.test(part)) && bytes.every((byte) => byte < 256)
    ? bytes
    : null;
}

/** The 16 bytes of an address in lower case, or null. */
export function ipv6Bytes(text: string): readonly number[] | null {
  if (isIP(text) !== 6) return null;
  const sides = text.split('::');
  if (sides.length > 2) return null;
  const read: (readonly number[])[] = [];
  for (const side of sides) {
    const groups = side === '' ? [] : side.split(':');
    const bytes = groups.map((group, index) => {
      if (/^[0-9a-f]{1,4}$/.test(group)) return [parseInt(group, 16) >> 8, parseInt(group, 16) & 0xff];
      return index === groups.length - 1 ? quadBytes(group) : null;
    });
    if (bytes.some((group) => group === null)) return null;
    read.push(bytes.flatMap((group) => group ?? []));
  }
  const [head = [], tail = []] = read;
  const fill = 16 - head.length - tail.length;
  if (sides.length === 1 ? fill !== 0 : fill < 0) return null;
  return [...head, ...Array<number>(fill).fill(0), ...tail];
}

const BLOCKED_IPV6 = ['fd00:ec2::254', 'fd20:ce::254'].map((text) => ipv6Bytes(text)!);

function sameAddress(one: readonly number[], other: readonly number[]): boolean {
  return one.length === other.length && one.every((byte, index) => byte === other[index]);
}

/** The IPv4 address that an IPv6 one stands for, mapped or compatible. */
export function embeddedIpv4(bytes: readonly number[]): string | null {
  if (bytes.length !== 16 || bytes.slice(0, 10).some((byte) => byte !== 0)) return null;
  const [tenth, eleventh, ...quad] = bytes.slice(10);
  const mapped = tenth === 0xff && eleventh === 0xff;
  const compatible = tenth === 0 && eleventh === 0 && quad[0] !== 0;
  return mapped || compatible ? quad.join('.') : null;
}

interface AddressForms {
  readonly ipv4: string | null;
  readonly ipv6: readonly number[] | null;
}

/** A resolver may name the network card behind a "%". */
function readAddress(address: string): AddressForms {
  const [plain = ''] = address.toLowerCase().split('%');
  if (isIP(plain) === 4) return { ipv4: plain, ipv6: null };
  const ipv6 = ipv6Bytes(plain);
  return { ipv4: ipv6 && embeddedIpv4(ipv6), ipv6 };
}

/** Link-local, or a machine's own metadata service. No declaration ever opens these. */
export function blockedAddress(address: string): boolean {
  const { ipv4, ipv6 } = readAddress(address);
  if (ipv4?.startsWith('169.254.')) return true;
  if (ipv6) {
    const [first = 0, second = 0] = ipv6;
    if (first === 0xfe && second >= 0x80 && second <= 0xbf) return true;
    if (BLOCKED_IPV6.some((blocked) => sameAddress(blocked, ipv6))) return true;
  }
  return BLOCKED_HOSTS.has(ipv4 ?? address.toLowerCase());
}

/** Address, and how many of its first bits count. */
const NON_PUBLIC_IPV4: readonly (readonly [network: string, bits: number])[] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['100.64.0.0', 10],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
];

function ipv4Number(text: string): number {
  return text.split('.').reduce((number, part) => number * 256 + Number(part), 0);
}

/** Loopback, a private network, or an address that nobody on the public internet has. */
export function nonPublicAddress(address: string): boolean {
  const { ipv4, ipv6 } = readAddress(address);
  if (ipv4 !== null) {
    const number = ipv4Number(ipv4);
    return NON_PUBLIC_IPV4.some(([network, bits]) => {
      const size = 2 ** (32 - bits);
      return Math.floor(number / size) === Math.floor(ipv4Number(network) / size);
    });
  }
  if (ipv6 === null) return true;
  const [first = 0, second = 0, third, fourth] = ipv6;
  return first < 32 || first > 63 || (first === 0x20 && second === 0x01 && third === 0x0d && fourth === 0xb8);
}

export function loopbackAddress(address: string): boolean {
  const { ipv4, ipv6 } = readAddress(address);
  if (ipv4 !== null) return ipv4.startsWith('127.');
  return ipv6 !== null && ipv6.slice(0, 15).every((byte) => byte === 0) && ipv6[15] === 1;
}

/** In lower case, without the brackets of an IPv6 address or the dot that may end a name. */
export function normalizedHostname({ hostname }: URL): string {
  return hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '');
}

export function effectivePort({ port, protocol }: URL): number {
  return port === '' ? (protocol === 'https:' ? 443 : 80) : Number(port);
}

export function allowsPrivateDestination(url: URL, { privateHttp }: HttpAddressPolicy): boolean {
  const [host, port] = [normalizedHostname(url), effectivePort(url)];
  return privateHttp.some((target) => {
    if (target.protocol !== url.protocol || target.hostname.toLowerCase() !== host) return false;
    return typeof target.port === 'number' ? target.port === port : target.port.from <= port && port <= target.port.to;
  });
}

/** One of the plugin's private destinations, and on this machine itself. */
export function isTrustedLoopbackDestination(url: URL, policy: HttpAddressPolicy): boolean {
  const host = normalizedHostname(url);
  return (host === 'localhost' || loopbackAddress(host)) && allowsPrivateDestination(url, policy);
}
