/*
 * Declares the rows for starting terminals, for handling one that is already held, and for
 * terminal assistants. Rows that start a terminal spread a common base and add their own argument
 * check, while reveal, stop and release are built from one and the same definition. The assistant
 * rows name no capability and take an identifier where the others take a ref.
 */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isIdentifier, isRecord } from '../argument-primitives/primitives.ts';
import { argumentList, nullable } from '../argument-primitives/shapes.ts';
import { isTerminalAssistantResult } from '../argument-primitives/terminal-assistant.ts';
import {
  isTerminalLaunchArgs,
  isTerminalLaunchPreparedArgs,
  isTerminalLaunchSpecArgs,
  isTerminalOpenOptions,
  isTerminalRunArgs,
} from '../argument-primitives/terminals.ts';
import { method } from './row.ts';

/** A terminal opens only when the person has just asked for it. */
const opening = { capability: 'exec', refs: ['ActionContext'] } as const;
/**
 * These refs replace those of `opening`, since a spread doesn't merge lists, so ActionContext has
 * to be named again.
 */
const launching = { ...opening, refs: ['ActionContext', 'TerminalRef'] } as const;
/**
 * The check is the same for other kinds of ref, so only `refs` says that this one is a terminal's.
 */
const held = { capability: 'exec', refs: ['TerminalRef'], args: argumentList(isPluginOpaqueRef) } as const;

export const terminals = {
  'terminal.open': method({ ...opening, args: argumentList(isTerminalOpenOptions) }),
  'terminal.run': method({ ...opening, args: isTerminalRunArgs }),
  'terminal.launch': method({ ...launching, args: isTerminalLaunchArgs }),
  'terminal.launchSpec': method({ ...launching, args: isTerminalLaunchSpecArgs }),
  'terminal.launchPrepared': method({ ...launching, also: ['managed-opencode'], args: isTerminalLaunchPreparedArgs }),
  'terminal.profiles': method({ capability: 'exec', args: argumentList() }),
  'terminal.reveal': method(held),
  'terminal.stop': method(held),
  'terminal.release': method(held),

  /** An advisor of the manifest, and what it can do now; null withdraws it. */
  'terminal.setAssistant': method({ args: argumentList(isIdentifier, nullable(isRecord)) }),
  'terminal.assistantResult': method({ args: argumentList(isIdentifier, isTerminalAssistantResult) }),
};
