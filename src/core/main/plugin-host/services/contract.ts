/** What the host's services need of a product package: its descriptors, and the programs that read for it. */
import type { UtilityOptions } from '#contracts/plugin-api/utility/protocol.ts';

export interface HostCodecTask {
  readonly operation: string;
  readonly bytes: Uint8Array;
  readonly deadlineMs: number;
  readonly options?: UtilityOptions;
}

export type HostCodecResult =
  | { readonly ok: true; readonly facts: Readonly<Record<string, unknown>>; readonly bytes: Uint8Array }
  | { readonly ok: false; readonly code: string; readonly message: string };

/** Runs in a restricted utility process, never in the host. */
export interface HostCodec {
  run(task: HostCodecTask): Promise<HostCodecResult>;
}

export interface CapturedHostDescriptor {
  readonly pluginId: string;
  readonly descriptor: { readonly schema: string; readonly codecId?: string | undefined };
  readonly bytes: Uint8Array;
  /** Throws once its package has been replaced or switched off. */
  assertCurrent(): void;
}

export interface CapturedHostCodecProgram {
  readonly operations: readonly string[];
  assertCurrent(): void;
}

/** Where in a product package a descriptor stands. */
export interface HostDescriptorAddress {
  readonly pluginId: string;
  readonly descriptorId: string;
}

/** Which descriptor describes which host services. */
export interface HostServiceProvider {
  readonly provider: HostDescriptorAddress;
  readonly identities: readonly { readonly coordinate: string }[];
}

/** The members of the plugin host's composition that are read here. */
export interface HostServiceComposition {
  readonly credentialHttp?: readonly HostServiceProvider[] | undefined;
  readonly nativeUsage?: HostServiceProvider | undefined;
  /** Of the product's companion service. */
  readonly productHost?: HostServiceProvider | undefined;
}

/** The plugin manager, as far as recipes are captured from it. */
export interface HostPackageCaptures {
  readonly composition: HostServiceComposition;
  captureHostDescriptor(pluginId: string, descriptorId: string): CapturedHostDescriptor | null | undefined;
  captureHostCodec(pluginId: string, codecId: string): CapturedHostCodecProgram | null | undefined;
}

/** `capturePluginUtilityCodec` on the pool for host sources. */
export type HostCodecPool = (pluginId: string, codecId: string) => HostCodec;

export function codedError(code: string, message: string = code): Error & { readonly code: string } {
  return Object.assign(new Error(message), { code });
}
