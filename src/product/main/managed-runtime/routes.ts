/** Which requests of a plugin reach its runtime. All others would hand out keys, or read any file of the person's. */
import type { ManagedRuntimeOwner } from '#core/main/plugin-host/services/calls/managed-runtime.ts';
import type { ManagedRuntimeRoute } from '#core/main/plugin-host/transfers/http/requests/requests.ts';
import { ManagedOpencodeError } from './errors.ts';
import { createEventRedactor, redactAnswer } from './events.ts';
import { assertNoRuntimeConfiguration, type ManagedOpencodeHost } from './host.ts';
import { projectManagedModelCatalogue } from './models.ts';
import { basicAuthorization } from './sessions.ts';

/**
 * One row of the list of requests that may pass. Method and path must both fit the same row, and
 * the optional members say how the request and its answer are then treated.
 */
interface AllowedPath {
  readonly methods: readonly string[];
  readonly path: RegExp;
  /** It sets a session to work. */
  readonly works?: true;
  /**
   * The answer comes in pieces, so it needs a redactor made for this one request instead of one
   * that takes a whole text.
   */
  readonly stream?: true;
  /**
   * Takes the place of both path rewriting and redaction, so its result must hold nothing that
   * those would have removed.
   */
  readonly project?: (text: string) => string;
}

/**
 * The session id is the first group, and routeManagedRuntime reads it by that position. Other
 * groups in the patterns must stay non-capturing.
 */
const SESSION = String.raw`/session/(ses_[A-Za-z0-9]{1,64})`;

/**
 * The patterns are anchored at both ends, so a longer path under an allowed one does not pass. A
 * path that fits no row is refused, which makes a new row the one way to open a route.
 */
const ALLOWED: readonly AllowedPath[] = [
  { methods: ['GET'], path: /^\/global\/health$/ },
  { methods: ['GET'], path: /^\/provider$/, project: projectManagedModelCatalogue },
  { methods: ['GET'], path: /^\/event$/, stream: true },
  { methods: ['GET', 'POST'], path: /^\/session$/ },
  { methods: ['GET', 'DELETE'], path: new RegExp(`^${SESSION}$`) },
  { methods: ['GET'], path: new RegExp(`^${SESSION}/message(?:/msg_[A-Za-z0-9]{1,64})?$`) },
  { methods: ['POST'], path: new RegExp(`^${SESSION}/(?:message|prompt_async)$`), works: true },
  { methods: ['POST'], path: new RegExp(`^${SESSION}/abort$`) },
  { methods: ['POST'], path: new RegExp(`^${SESSION}/permissions/per_[A-Za-z0-9]{1,64}$`) },
  { methods: ['POST'], path: /^\/permission\/per_[A-Za-z0-9]{1,64}\/reply$/ },
  { methods: ['POST'], path: /^\/question\/que_[A-Za-z0-9]{1,64}\/(?:reply|reject)$/ },
];
const PARAMETERS = ['directory', 'limit'];

function refused(detail: string): ManagedOpencodeError {
  return new ManagedOpencodeError('runtime_route_refused', detail);
}

/** Puts tokens where the directories stand in an answer, also inside longer paths and where JSON escapes them. */
export function createPathRewriter(directories: ReadonlyMap<string, string>): (text: string) => string {
  // The directory is written as it looks inside a JSON string, so C:\a is sought with its
  // backslash doubled. Longer ones go first because a pattern takes the first alternative that
  // fits: with /w and /w/a both leased, /w/a/x would otherwise get the token of /w.
  const rows = [...directories]
    .map(([directory, token]) => ({ written: JSON.stringify(directory).slice(1, -1), token }))
    .toSorted((a, b) => b.written.length - a.written.length);
  // Without rows the pattern would be empty and match between letters, where no token can be
  // found.
  if (rows.length === 0) return (text) => text;
  const tokens = new Map(rows.map(({ written, token }) => [written, token]));
  // Not where the name goes on: that is another folder.
  const pattern = new RegExp(
    `(?:${rows.map(({ written }) => RegExp.escape(written)).join('|')})(?![\\w-]|\\.\\w)`,
    'g',
  );
  // With /w/app leased, /w/app/x is rewritten, while /w/app-2 and /w/app.old stay. A function
  // gives the replacement, so a dollar sign in a token has no special meaning.
  return (text) => text.replaceAll(pattern, (written) => tokens.get(written)!);
}

/**
 * Refuses by throwing before anything is sent, and otherwise answers where the request goes and
 * how its answer is rewritten. Nothing is bound here; that waits for prepare.
 */
export function routeManagedRuntime(
  host: Pick<ManagedOpencodeHost, 'runtimes' | 'runtimeOf'>,
  owner: ManagedRuntimeOwner,
  method: string,
  address: string,
): ManagedRuntimeRoute {
  // Parsing resolves dot segments first, so the patterns judge the same path that is later put
  // behind the base URL.
  const { pathname, searchParams } = new URL(address);
  const allowed = ALLOWED.find(({ methods, path }) => methods.includes(method.toUpperCase()) && path.test(pathname));
  if (!allowed) throw refused('a plugin may not send this to the runtime');
  const record = host.runtimes.get(`${owner.ownerId}\0${owner.pluginId}`);
  if (!record?.child || record.baseUrl === '') {
    throw new ManagedOpencodeError('agent_server_not_running', 'the managed runtime is not running');
  }
  const names = [...searchParams.keys()];
  // A name given twice is refused, because get reads just the first: limit=1&limit=2 would pass
  // with its second value unseen.
  if (names.some((name) => !PARAMETERS.includes(name)) || new Set(names).size !== names.length) {
    throw refused('the runtime takes no such parameter');
  }
  const token = searchParams.get('directory');
  // The plugin names a directory by its lease token. The real path is put in below and goes back
  // out as the token.
  const lease = token === null ? undefined : record.leases.get(token);
  if (token !== null && !lease) throw refused('the directory is no lease of this plugin');

  // Built anew instead of copied, so that just the path, limit and directory go on.
  const url = new URL(record.baseUrl + pathname);
  const limit = searchParams.get('limit');
  if (limit !== null) url.searchParams.set('limit', limit);
  if (lease) url.searchParams.set('directory', lease.directory);
  // These are the values of this moment. The record may move on to another generation before
  // prepare runs, which is why prepare compares the two.
  const { generation, sessions, password, hidden, leases } = record;
  const sessionId = allowed.path.exec(pathname)?.[1];
  const withoutPaths = createPathRewriter(new Map([...leases].map(([name, { directory }]) => [directory, name])));
  const withoutSecrets = allowed.stream ? createEventRedactor(hidden) : (text: string) => redactAnswer(hidden, text);
  return {
    url: url.href,
    headers: { authorization: basicAuthorization(password) },
    async prepare(signal) {
      signal.throwIfAborted();
      // The URL and the password were taken from the earlier generation and do not belong to the
      // runtime that is there now.
      if (record.generation !== generation) throw new ManagedOpencodeError('agent_server_cancelled');
      // An agent may have written them since the lease was bound.
      if (lease) assertNoRuntimeConfiguration(lease.directory);
      // Comes last, so a request that was refused above leaves no session bound. A prompt binds
      // its session, while an abort or a read does not.
      if (allowed.works && sessionId !== undefined) sessions.bind(sessionId, lease?.directory);
    },
    // An agent tells whatever its commands can read, and they can read its runtime's environment.
    rewrite: allowed.project ?? ((text) => withoutSecrets(withoutPaths(text))),
    stream: allowed.stream === true,
  };
}
