import type { TerminalLocationContribution } from '#contracts/plugin-api/views/terminal-locations.ts';
import { LOCAL_SCHEME, type RemoteTerminalLocation } from '#contracts/shared/terminal/locations.ts';
import type { DeclaredTerminalLocation, SessionLocation, TerminalLocationProvider } from './contract.ts';
import { TerminalLocationBroker } from './location-broker.ts';
import { HOME_ALIAS, posixRemoteProvider } from './posix-provider.ts';

export interface TerminalPlace {
  readonly ownerWindowId: number;
  readonly terminalSessionId: string;
  readonly cwd: string;
  /** The program is no shell, which could leave its folder without a word. */
  readonly staysThere: boolean;
  readonly remote?: RemoteTerminalLocation | undefined;
}

/** The locations of all terminals, and the providers of the schemes that plugins declare. */
export class TerminalLocations {
  readonly broker = new TerminalLocationBroker();
  readonly #declared: () => readonly DeclaredTerminalLocation[];
  readonly #providers = new Map<string, TerminalLocationProvider>();

  constructor(declared: () => readonly DeclaredTerminalLocation[] = () => []) {
    this.#declared = declared;
  }

  /** What is declared for a scheme now, or null. From its first use on the scheme has a provider. */
  providerFor(scheme: string): TerminalLocationContribution | null {
    const contribution = this.#declared().find((each) => each.contribution.scheme === scheme)?.contribution;
    if (!contribution || scheme === LOCAL_SCHEME) return null;
    if (!this.#providers.has(scheme)) {
      const provider = posixRemoteProvider(scheme, { homeAlias: contribution.homeAlias ?? false });
      this.broker.registerProvider(provider);
      this.#providers.set(scheme, provider);
    }
    return contribution;
  }

  /** Mints the location in which a terminal starts. Throws for a remote one that can't be. */
  open(place: TerminalPlace): SessionLocation {
    const { broker } = this;
    const { ownerWindowId, terminalSessionId, cwd, staysThere, remote } = place;
    const owner = { ownerWindowId, terminalSessionId };
    const mintRemote = remote && this.#remoteMinter(place, remote);
    let ref = mintRemote
      ? mintRemote(remote.cwd)
      : broker.mintLocal({ ...owner, path: cwd, rights: ['link', 'exec'], allowRelative: staysThere });
    return {
      get ref() {
        return ref;
      },
      moveTo({ scheme, path }) {
        if (!mintRemote) {
          const moved = scheme === LOCAL_SCHEME && broker.rebindLocal(ref, ownerWindowId, terminalSessionId, path);
          if (!moved || !moved.ok) return false;
          ref = moved.ref;
          return true;
        }
        // The local shell that leads to the other machine knows nothing of the folder there.
        if (scheme !== remote.scheme) return scheme === LOCAL_SCHEME;
        try {
          ref = mintRemote(path);
          return true;
        } catch {
          return false;
        }
      },
      invalidate: () => broker.invalidateSession(ownerWindowId, terminalSessionId),
    };
  }

  #remoteMinter({ ownerWindowId, terminalSessionId }: TerminalPlace, remote: RemoteTerminalLocation) {
    const { scheme, providerSessionId, displayAuthority } = remote;
    const contribution = this.providerFor(scheme);
    const provider = this.#providers.get(scheme);
    if (!contribution || !provider) throw new TypeError('terminal location provider unavailable');
    return (path: string) =>
      this.broker.mintRemote({
        ownerWindowId,
        terminalSessionId,
        providerId: provider.id,
        providerGeneration: provider.generation,
        providerSessionId,
        scheme,
        displayAuthority: displayAuthority || scheme,
        path: path || (contribution.homeAlias ? HOME_ALIAS : '/'),
        rights: ['link'],
        allowRelative: path !== '',
      });
  }
}
