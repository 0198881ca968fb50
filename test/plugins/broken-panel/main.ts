/*
 * Throws during set-up, so activation rejects before any command is registered.
 */
import { plugin } from '../client.ts';

export const activate = plugin(() => {
  throw new Error('No buoy answers');
});
