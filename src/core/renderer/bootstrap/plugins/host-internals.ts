/*
 * Adapts the workbench to the interface through which the plugin host reaches settings, tabs,
 * dialogs, menus and logs. Most members read the current state at the moment of the call, so a
 * changed setting or theme needs no new object. The state held here is the plugin log, shared with
 * its panel, and the last place where the pointer was pressed, used for menus.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginHostInternals } from '../../plugin-host/internals.ts';
import { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { pickDialog, pickManyDialog } from '../../ui/dialogs/pick-dialog.ts';
import { promptDialog } from '../../ui/dialogs/prompt-dialog.ts';
import { closeContextMenu, showContextMenu } from '../../ui/menus/context-menu.ts';
import { PluginLogStore } from '../../ui/views/plugin-log/plugin-log-store.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { createEditorInternals } from './editor-internals.ts';

/** Chromium's zoom can exceed what a worker is told. */
const MAX_PIXEL_RATIO = 8;

/** The workbench, as the window's plugin host and its bridges may use it. */
export function createHostInternals(services: WorkbenchServices): PluginHostInternals {
  const { hostApi, settings, tabs, docks, lifecycle, notify } = services;
  const log = new PluginLogStore();
  docks.panels.addPluginLog(log);
  // Before the first press a menu without a position opens at the middle of the width and a third
  // of the height: 600, 300 in a window of 1200 by 900.
  let pointer = { x: innerWidth / 2, y: innerHeight / 3 };
  // Capturing on the window sees a press even when an element below stops its propagation. The
  // lifecycle's signal removes the listener.
  addEventListener('pointerdown', ({ clientX: x, clientY: y }) => (pointer = { x, y }), {
    capture: true,
    passive: true,
    signal: lifecycle.signal,
  });
  return {
    ...createEditorInternals(services),
    api: hostApi,
    notify,
    notifyFromPlugin(text, isError) {
      // With the setting off, a plugin's messages are dropped, errors included.
      if (settings.current.pluginNotifications) notify(text, isError);
    },
    reportEnvironment: (reason) => docks.journal.report(reason),
    reportPluginLog: (line) => log.append(line),
    currentFolders: () => tabs.workspace.folders,
    language: () => settings.current.language,
    themeType: () => settings.theme.type,
    // A ratio of 10 is told as 8, while 1.5 stays 1.5.
    display: () => ({ hidden: document.hidden, devicePixelRatio: Math.min(devicePixelRatio, MAX_PIXEL_RATIO) }),
    activeTabId: () => tabs.groups.activeTab?.id,

    // A plugin without a row in the settings gets an empty object, so callers need no check.
    getPluginConfig: (pluginId) => ownRow(settings.current.plugins, pluginId)?.config ?? {},
    setPluginConfig: (...values) => settings.setPluginConfig(...values),

    pick: pickDialog,
    pickMany: pickManyDialog,
    prompt: promptDialog,
    confirm: confirmDialog,
    choose: chooseDialog,
    showMenu(entries, at, onClose) {
      const { x, y } = at ?? pointer;
      let isOpen = true;
      showContextMenu(x, y, entries, () => {
        // Cleared before the callback runs, so a plugin that calls the closer from within it
        // closes nothing.
        isOpen = false;
        onClose();
      });
      return () => {
        // The close call names no menu. Without this check a late call would close whatever menu
        // is open by then.
        if (isOpen) closeContextMenu();
      };
    },
    requestCloseTab: (tabId) => tabs.closing.request(tabId),
    openCodeViewer: (pluginId, viewer) => tabs.editorTabs.openCodeViewer(pluginId, viewer),
  };
}
