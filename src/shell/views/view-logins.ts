import type { ViewLogin } from '#contracts/shared/shell/index.ts';
import type { Result } from '../browser/protocol.ts';
import { answerChallenge, type Challenge, readChallenge } from './login-answers.ts';

interface Header {
  readonly name: string;
  readonly value: string;
}

/** What is known of an origin that has asked for a login. */
interface Door {
  challenge: Challenge;
  /** The requests that have answered this challenge. */
  count: number;
  login: ViewLogin | null;
  /** Whether the server has taken the login since its last challenge. */
  isOpen: boolean;
}

/**
 * The logins that a person gave for one view, each for its origin alone. They are gone with the view. The browser itself
 * takes part in no login: its dialog would cover the window.
 */
export class ViewLogins {
  readonly #doors = new Map<string, Door>();
  /** The challenges that requests on their way have answered. */
  readonly #answered = new Map<string, Challenge>();
  readonly #wanted: (origin: string, isRefused: boolean) => void;

  /** `wanted` is told of each answer that asks for a login; `isRefused`: the one that the person gave was wrong. */
  constructor(wanted: (origin: string, isRefused: boolean) => void) {
    this.#wanted = wanted;
  }

  /** The origins whose requests are to be signed. */
  get origins(): readonly string[] {
    return Array.from(this.#doors).flatMap(([origin, { login }]) => (login ? origin : []));
  }

  /** Only for an origin that has asked. */
  signIn(origin: string, login: ViewLogin): void {
    const door = this.#doors.get(origin);
    if (door) door.login = login;
  }

  /** The headers of a request with its login; undefined for one that goes as it is. */
  sign({ requestId, request }: Result): readonly Header[] | undefined {
    const door = this.#doors.get(new URL(request.url).origin);
    if (!door?.login) return undefined;
    this.#answered.set(requestId, door.challenge);
    const value = answerChallenge(door.challenge, door.login, request, ++door.count);
    const others = Object.entries<string>(request.headers).filter(([name]) => name.toLowerCase() !== 'authorization');
    return [...others, ['Authorization', value] as const].map(([name, text]) => ({ name, value: text }));
  }

  /** Looks at the head of an answer. True when only the challenge was too old, so that another try gets in. */
  isOutdated({ requestId, request, responseStatusCode, responseHeaders = [] }: Result): boolean {
    const { origin } = new URL(request.url);
    const answered = this.#answered.get(requestId);
    this.#answered.delete(requestId);
    const door = this.#doors.get(origin);
    if (responseStatusCode !== 401) {
      if (door && answered) door.isOpen = true;
      return false;
    }
    const said = (responseHeaders as readonly Header[]).filter(({ name }) => name.toLowerCase() === 'www-authenticate');
    const challenge = readChallenge(said.map(({ value }) => value).join(', '));
    if (!challenge) return false;
    // Another request has brought a newer challenge meanwhile, or the person a login.
    if (door?.login && answered !== door.challenge) return true;
    const isOutdated = door?.isOpen === true && challenge.parameters.get('stale')?.toLowerCase() === 'true';
    const login = isOutdated ? door.login : null;
    this.#doors.set(origin, { challenge, count: 0, login, isOpen: false });
    if (!isOutdated) this.#wanted(origin, Boolean(door?.login));
    return isOutdated;
  }
}
