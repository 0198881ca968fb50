const NAMES: ReadonlySet<string> = new Set([
  '.env',
  '.envrc',
  '.netrc',
  '.npmrc',
  '.pgpass',
  '.pypirc',
  '.git-credentials',
  '.htpasswd',
  'credentials',
  'credentials.json',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
  'id_rsa',
  'kubeconfig',
  'secrets.json',
  'secrets.yaml',
  'secrets.yml',
]);

const EXTENSIONS: ReadonlySet<string> = new Set([
  '.asc',
  '.gpg',
  '.jks',
  '.kdbx',
  '.key',
  '.keystore',
  '.p12',
  '.pem',
  '.pfx',
  '.ppk',
  '.tfvars',
]);

/** Whether a file holds logins or keys by its name. Copies of such a file are never made. */
export function isCredentialFile(filePath: string): boolean {
  const name = filePath.split(/[/\\]/).at(-1)?.toLowerCase() ?? '';
  const dot = name.lastIndexOf('.');
  return NAMES.has(name) || name.startsWith('.env.') || (dot > 0 && EXTENSIONS.has(name.slice(dot)));
}
