/** A published version that is newer than the running one. */
export interface Release {
  readonly version: string;
  /** Where its installer lies. */
  readonly url: string;
  readonly sha512: Uint8Array;
  readonly size: number;
}

/** The road to a feed. Each step rejects with a reason that can be shown. */
export interface Updater {
  /** Null when the running version is the latest. */
  check(signal: AbortSignal): Promise<Release | null>;
  /** Answers the checked file. One that fails the check is not kept. */
  download(release: Release, onProgress: (bytes: number) => void, signal: AbortSignal): Promise<string>;
  verify(release: Release, file: string): Promise<void>;
}

/** The plugins' say before the application changes its version. */
export interface ApplicationReleaseGate {
  /** True once the switch is recorded. Where it could cost a plugin its way back, the person is asked by `confirm`. */
  admit(version: string, confirm: (version: string) => Promise<'accept' | null>): Promise<boolean>;
}
