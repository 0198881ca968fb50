/** How the value of a declared slot is changed, and what the plugin is told of it. */
import type { Tested } from '../workers/argument-primitives/shapes.ts';
import {
  isSecretDraftValue,
  isSecretDraftWire,
  secretChangeOf,
  type isLegacyAdoption,
  type isSecretExpectation,
  type isSecretSelectorWire,
} from './binding-wires.ts';
import type { SecretRef } from './refs.ts';

/** As a plugin writes it, naming a draft. */
export const isWorkerSecretChange = secretChangeOf(isSecretDraftValue);
export type WorkerSecretChange = Tested<typeof isWorkerSecretChange>;

/** As the host applies it. It may carry the secret: never log it. */
export const isPluginSecretChangeWire = secretChangeOf(isSecretDraftWire);
export type PluginSecretChangeWire = Tested<typeof isPluginSecretChangeWire>;

export type PluginSecretDraftWire = Tested<typeof isSecretDraftWire>;
export type PluginSecretSelector = Tested<typeof isSecretSelectorWire>;
export type PluginSecretExpectation = Tested<typeof isSecretExpectation>;
export type PluginLegacyAdoption = Tested<typeof isLegacyAdoption>;

/** Where a secret is to be stored, and what must be there now. */
export type PluginSecretDestination = [
  slotId: string,
  selector: PluginSecretSelector,
  expected: PluginSecretExpectation,
];

export interface PluginSecretWritten {
  readonly outcome: 'set' | 'unchanged' | 'deleted';
  /** Of what the slot holds now. */
  readonly ref: SecretRef | null;
}

export interface PluginSecretsApplied {
  /** Puts the apply back, once and within a minute. */
  readonly revision: string;
  /** In the order of the changes. */
  readonly results: readonly PluginSecretWritten[];
}

/** There is no ref of a staged value: ask for one after the commit. */
export interface PluginSecretStaged {
  readonly outcome: 'staged-set' | 'staged-unchanged' | 'staged-delete';
}

export interface PluginSecretAdoption {
  /** "absent": the free key holds nothing. "occupied": the slot has a value, and both stay. */
  readonly outcome: 'adopted' | 'absent' | 'occupied';
  readonly ref: SecretRef | null;
}

/** For the window's draft store alone: the plugin learns neither. */
export interface PluginSecretImported {
  readonly handle: string;
  readonly bytes: number;
}
