export type SshKeyClass = 'encrypted' | 'unencrypted' | 'invalid';

const OPENSSH_BEGIN = '-----BEGIN OPENSSH PRIVATE KEY-----';
const OPENSSH_END = '-----END OPENSSH PRIVATE KEY-----';
const OPENSSH_MAGIC = 'openssh-key-v1\0';
const MAX_CIPHER_NAME = 64;

function classifyOpenSshBody(body: Buffer): SshKeyClass {
  const nameStart = OPENSSH_MAGIC.length + 4;
  if (body.length < nameStart || body.toString('latin1', 0, OPENSSH_MAGIC.length) !== OPENSSH_MAGIC) return 'invalid';
  const length = body.readUInt32BE(OPENSSH_MAGIC.length);
  if (length < 1 || length > MAX_CIPHER_NAME || nameStart + length > body.length) return 'invalid';
  return body.toString('latin1', nameStart, nameStart + length) === 'none' ? 'unencrypted' : 'encrypted';
}

/** Whether a key file can be used without a person typing its pass phrase. */
export function classifySshPrivateKey(bytes: Buffer): SshKeyClass {
  const text = bytes.toString('latin1');
  if (text.includes('-----BEGIN ENCRYPTED PRIVATE KEY-----') || /Proc-Type:\s*4,\s*ENCRYPTED/.test(text))
    return 'encrypted';
  if (/^PuTTY-User-Key-File-/m.test(text)) {
    return /^Encryption:(.*)$/m.exec(text)?.[1]?.trim() === 'none' ? 'unencrypted' : 'encrypted';
  }
  const begin = text.indexOf(OPENSSH_BEGIN);
  if (begin < 0) return /-----BEGIN (?:RSA |EC |DSA )?PRIVATE KEY-----/.test(text) ? 'unencrypted' : 'invalid';
  const end = text.indexOf(OPENSSH_END, begin);
  if (end < 0) return 'invalid';
  const body = Buffer.from(text.slice(begin + OPENSSH_BEGIN.length, end).replaceAll(/\s/g, ''), 'base64');
  try {
    return classifyOpenSshBody(body);
  } finally {
    body.fill(0);
  }
}
