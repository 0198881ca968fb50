/*
 * Ties each subscription message to its check and its sender: the worker sends the control
 * message, the host the four notices, and none is a request.
 */
import {
  isFileSaved,
  isFsChanged,
  isPluginWorkerSubscriptionControl,
  isThemeChanged,
  isWorkspaceChanged,
} from '../subscriptions.ts';
import { fromHost, fromWorker } from './row.ts';

export const subscriptions = {
  'subscription-control': fromWorker(isPluginWorkerSubscriptionControl),
  'theme-changed': fromHost(isThemeChanged),
  'workspace-changed': fromHost(isWorkspaceChanged),
  'fs-changed': fromHost(isFsChanged),
  'file-saved': fromHost(isFileSaved),
};
