import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { argumentList } from '../argument-primitives/shapes.ts';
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
const launching = { ...opening, refs: ['ActionContext', 'TerminalRef'] } as const;
const held = { capability: 'exec', refs: ['TerminalRef'], args: argumentList(isPluginOpaqueRef) } as const;

export const terminals = {
  'terminal.open': method({ ...opening, args: argumentList(isTerminalOpenOptions) }),
  'terminal.run': method({ ...opening, args: isTerminalRunArgs }),
  'terminal.launch': method({ ...launching, args: isTerminalLaunchArgs }),
  'terminal.launchSpec': method({ ...launching, args: isTerminalLaunchSpecArgs }),
  'terminal.launchPrepared': method({ ...launching, also: ['managed-opencode'], args: isTerminalLaunchPreparedArgs }),
  'terminal.reveal': method(held),
  'terminal.stop': method(held),
  'terminal.release': method(held),
};
