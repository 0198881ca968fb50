/** The words of all sessions of a project, by which the person finds one again. */
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import {
  BUSY_TIMEOUT_MS,
  MAX_HITS,
  MAX_INDEXED_MESSAGES,
  MAX_QUERY_LENGTH,
  SNIPPET_LEAD,
  SNIPPET_LENGTH,
} from './limits.ts';

/** Another one is made anew: everything in it is in the transcripts as well. */
const SCHEMA_VERSION = 2;

/**
 * The search reads sessions and rows joined by k. The column seen holds how far a transcript was
 * read, and the one row of binding counts the texts that were left out because the index was full.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS sessions (
    k TEXT PRIMARY KEY, owner TEXT NOT NULL, task TEXT NOT NULL, title TEXT NOT NULL,
    native INTEGER NOT NULL, degraded INTEGER NOT NULL, seen INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE TABLE IF NOT EXISTS rows (
    id INTEGER PRIMARY KEY, k TEXT NOT NULL, turn TEXT, seq INTEGER, body TEXT NOT NULL,
    attempt TEXT, generation INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS rows_of_session ON rows (k, seq);
  CREATE TABLE IF NOT EXISTS binding (id INTEGER PRIMARY KEY CHECK (id = 1), capacity INTEGER NOT NULL) STRICT;
`;
/**
 * The full-text table keeps no copy of the bodies but reads them from rows, so the triggers have
 * to keep the two in step. A removal must hand over the old body as well, since fts5 finds the
 * entries to take out by its words. There is no trigger for updates: a text is replaced by
 * deleting its row and inserting another, and a statement that changed body in place would leave
 * old words in the search.
 */
const FULL_TEXT = `
  CREATE VIRTUAL TABLE IF NOT EXISTS search
    USING fts5(body, content='rows', content_rowid='id', tokenize='unicode61 remove_diacritics 2');
  CREATE TRIGGER IF NOT EXISTS rows_added AFTER INSERT ON rows BEGIN
    INSERT INTO search (rowid, body) VALUES (new.id, new.body);
  END;
  CREATE TRIGGER IF NOT EXISTS rows_removed AFTER DELETE ON rows BEGIN
    INSERT INTO search (search, rowid, body) VALUES ('delete', old.id, old.body);
  END;
`;
/**
 * Both kinds of search share these columns, so each has to name its tables s and r.
 */
const FOUND = `
  SELECT s.owner, s.task, s.title, s.native, r.turn, r.seq, r.body, r.attempt, r.generation
`;

export interface SearchedSession {
  readonly ownerId: string;
  readonly taskId: string;
  readonly title: string;
  /** It ran in a terminal. */
  readonly native: boolean;
}

/**
 * Without a seq a text can't be recognised later, so adding it again gives a second row.
 */
export interface SearchedText {
  readonly turnId: string | null;
  readonly attemptId: string | null;
  readonly generation: number | null;
  readonly seq: number | null;
  readonly text: string;
}

export interface SessionSearchHit extends SearchedSession, Omit<SearchedText, 'text'> {
  readonly snippet: string;
}

export interface SessionSearchResult {
  readonly hits: readonly SessionSearchHit[];
  /** Of so many sessions something can't be found. */
  readonly degraded: number;
  /**
   * With 'fts' all words must occur, in whatever order; with 'like' the query must occur as one
   * piece.
   */
  readonly engine: 'fts' | 'like';
}

/**
 * The JSON form keeps the border between the two parts: "a" with "b,c" and "a,b" with "c" would be
 * the same key if they were just joined by a comma.
 */
function keyOf(ownerId: string, taskId: string): string {
  return JSON.stringify([ownerId, taskId]);
}

function wordsOf(query: string): string[] {
  return query.trim().split(/\s+/u).filter(Boolean);
}

/**
 * The full-text search ignores accents and this lookup doesn't: "cafe" finds a body with "Café",
 * but indexOf answers -1. The start then becomes 0, and the snippet is the beginning of the body.
 */
function snippetOf(body: string, word: string): string {
  const found = body.toLowerCase().indexOf(word.toLowerCase());
  const start = Math.max(0, found - SNIPPET_LEAD);
  return body.slice(start, start + SNIPPET_LENGTH);
}

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);
const numberOrNull = (value: unknown): number | null => (typeof value === 'number' ? value : null);

export class SessionSearchIndex {
  readonly projectKey: string;
  readonly #database: DatabaseSync;
  readonly #hasFullText: boolean;

  /** Without `fullText` every search looks for the query as it stands. */
  constructor(file: string, projectKey: string, { fullText = true } = {}) {
    this.projectKey = projectKey;
    this.#database = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS });
    try {
      // SQLite can't change to WAL inside a transaction, so this comes before #atOnce.
      this.#database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;');
      // The version check, the dropping and the creating are one transaction, so a second process
      // that opens the file sees either the old tables or the finished new ones.
      this.#hasFullText = this.#atOnce(() => this.#prepare(fullText));
    } catch (error) {
      // The caller gets no object to close, and it may want to delete the damaged file next.
      this.#database.close();
      throw error;
    }
  }

  search(query: unknown, ownerId?: string): SessionSearchResult {
    // A database stops reading a text at a NUL.
    const isSound = typeof query === 'string' && query.length <= MAX_QUERY_LENGTH && !query.includes('\0');
    if (!isSound) throw new Error('session_search_query_invalid');
    const words = wordsOf(query);
    // A blank query is valid and has no hits, but the degraded count is still read for it.
    const rows = words.length === 0 ? [] : this.#found(query, words, ownerId);
    return {
      hits: rows.map((row) => ({
        ownerId: String(row['owner']),
        taskId: String(row['task']),
        title: String(row['title']),
        native: row['native'] === 1,
        turnId: textOrNull(row['turn']),
        attemptId: textOrNull(row['attempt']),
        generation: numberOrNull(row['generation']),
        seq: numberOrNull(row['seq']),
        snippet: snippetOf(String(row['body']), words[0]!),
      })),
      degraded: this.#degraded(ownerId),
      engine: this.#hasFullText ? 'fts' : 'like',
    };
  }

  /** Adds texts of a session. One whose number is known already takes the known one's place. */
  add({ ownerId, taskId, title, native }: SearchedSession, texts: readonly SearchedText[]): void {
    const k = keyOf(ownerId, taskId);
    this.#atOnce(() => {
      // A known session gets the new title and keeps its seen and degraded. Replacing the whole
      // row would set seen back to 0 and have the transcript read again from its start.
      this.#run(
        `INSERT INTO sessions (k, owner, task, title, native, degraded) VALUES (?, ?, ?, ?, ?, 0)
         ON CONFLICT (k) DO UPDATE SET title = excluded.title, native = excluded.native`,
        [k, ownerId, taskId, title, native ? 1 : 0],
      );
      let { count } = this.#database.prepare('SELECT count(*) AS count FROM rows').get() as { count: number };
      for (const { turnId, seq, text, attemptId, generation } of texts) {
        // In SQL nothing equals NULL, so a text with a null seq removes no row here.
        this.#run('DELETE FROM rows WHERE k = ? AND seq = ?', [k, seq]);
        if ((count += 1) > MAX_INDEXED_MESSAGES) {
          this.#run('UPDATE binding SET capacity = capacity + 1', []);
          continue;
        }
        this.#run('INSERT INTO rows (k, turn, seq, body, attempt, generation) VALUES (?, ?, ?, ?, ?, ?)', [
          k,
          turnId,
          seq,
          text,
          attemptId,
          generation,
        ]);
      }
    });
  }

  /** Up to which event the session's transcript was read. */
  seen(ownerId: string, taskId: string): number {
    // An unknown session answers 0, which makes the caller read its transcript from the beginning.
    const row = this.#database.prepare('SELECT seen FROM sessions WHERE k = ?').get(keyOf(ownerId, taskId));
    return Number(row?.['seen'] ?? 0);
  }

  markSeen(ownerId: string, taskId: string, seq: number): void {
    // This creates no row: for a session that was not added yet it changes nothing.
    this.#run('UPDATE sessions SET seen = ? WHERE k = ?', [seq, keyOf(ownerId, taskId)]);
  }

  /** Something of the session could not be added. */
  markDegraded({ ownerId, taskId, title, native }: SearchedSession): void {
    // For a known session just the flag changes. Adding texts later doesn't clear it; it goes when
    // the session is removed.
    this.#run(
      `INSERT INTO sessions (k, owner, task, title, native, degraded) VALUES (?, ?, ?, ?, ?, 1)
       ON CONFLICT (k) DO UPDATE SET degraded = 1`,
      [keyOf(ownerId, taskId), ownerId, taskId, title, native ? 1 : 0],
    );
  }

  remove(ownerId: string, taskId: string): void {
    const k = keyOf(ownerId, taskId);
    this.#atOnce(() => {
      this.#run('DELETE FROM rows WHERE k = ?', [k]);
      this.#run('DELETE FROM sessions WHERE k = ?', [k]);
    });
  }

  /** Removes the owner's sessions of all other tasks. */
  retainOwner(ownerId: string, retained: ReadonlySet<string>): void {
    // The list is read to its end before the first removal. Each removal is a transaction of its
    // own, so after a failure the earlier ones stay done and a repeated call goes on with the
    // others. An empty set removes all sessions of the owner.
    for (const { task } of this.#database.prepare('SELECT task FROM sessions WHERE owner = ?').all(ownerId)) {
      if (!retained.has(String(task))) this.remove(ownerId, String(task));
    }
  }

  close(): void {
    this.#database.close();
  }

  #prepare(fullText: boolean): boolean {
    const { user_version: version } = this.#database.prepare('PRAGMA user_version').get() as { user_version: number };
    // A new file has version 0 and takes this way too; IF EXISTS makes the drops harmless there.
    if (version !== SCHEMA_VERSION) {
      for (const table of ['search', 'rows', 'sessions', 'binding'])
        this.#database.exec(`DROP TABLE IF EXISTS ${table}`);
    }
    this.#database.exec(TABLES);
    // On a file that is opened again the row exists already, and its count is kept.
    this.#run('INSERT OR IGNORE INTO binding (id, capacity) VALUES (1, 0)', []);
    this.#database.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`);
    if (!fullText) return false;
    try {
      this.#database.exec(FULL_TEXT);
      return true;
    } catch {
      // This engine was built without it.
      return false;
    }
  }

  #found(query: string, words: readonly string[], ownerId: string | undefined) {
    // The condition and its value are chosen together, so the number of placeholders fits the
    // values in both queries.
    const [isOwn, owner] = ownerId === undefined ? ['', []] : ['AND s.owner = ?', [ownerId]];
    if (this.#hasFullText) {
      // Quotes make each word a plain string for fts5, so that AND, * or a hyphen in a query is no
      // operator. The query say "hi" becomes "say" AND """hi""".
      const expression = words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' AND ');
      return this.#database
        .prepare(
          `${FOUND} FROM search JOIN rows r ON r.id = search.rowid JOIN sessions s ON s.k = r.k
           WHERE search MATCH ? ${isOwn} LIMIT ?`,
        )
        .all(expression, ...owner, MAX_HITS);
    }
    // The wildcards of LIKE are escaped to stand for themselves: 50%_a becomes %50\%\_a%. The
    // untrimmed query is used, so its spaces count as well.
    const pattern = `%${query.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`;
    return this.#database
      .prepare(
        `${FOUND} FROM rows r JOIN sessions s ON s.k = r.k
         WHERE r.body LIKE ? ESCAPE '\\' ${isOwn} LIMIT ?`,
      )
      .all(pattern, ...owner, MAX_HITS);
  }

  #degraded(ownerId: string | undefined): number {
    const counted =
      ownerId === undefined
        ? this.#database.prepare('SELECT count(*) AS count FROM sessions WHERE degraded = 1').get()
        : this.#database
            .prepare('SELECT count(*) AS count FROM sessions WHERE degraded = 1 AND owner = ?')
            .get(ownerId);
    const capacity = this.#database.prepare('SELECT capacity FROM binding').get();
    return Number(counted?.['count'] ?? 0) + Number(capacity?.['capacity'] ?? 0);
  }

  #run(statement: string, values: readonly SQLInputValue[]): void {
    this.#database.prepare(statement).run(...values);
  }

  /**
   * IMMEDIATE takes the write lock at the start, so what the work reads can't be changed by
   * another writer before it writes. SQLite doesn't nest BEGIN, so work must not call a method
   * that uses this one.
   */
  #atOnce<Result>(work: () => Result): Result {
    this.#database.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#database.exec('COMMIT');
      return result;
    } catch (error) {
      // SQLite ends the transaction itself after some failures. A ROLLBACK would then throw and
      // hide the first error.
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK');
      throw error;
    }
  }
}
