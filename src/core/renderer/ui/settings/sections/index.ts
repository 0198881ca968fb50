/*
 * Gathers the settings sections into one ordered list, pairing each id and title key with the
 * function that draws it. Nothing is drawn here: the screen that receives the list calls `render`
 * with a form and a parent. Sections that need more than those two get the ports through a
 * closure, and the others are passed as they are.
 */
import type { SettingsSection } from '../contract.ts';
import { renderEditorSection } from './editor-section.ts';
import { renderEnvironmentSection } from './environment-section.ts';
import { renderFilesSection, renderSearchSection } from './files-section.ts';
import { renderInterfaceSection, type InterfacePorts } from './interface-section.ts';
import { renderSessionSection, type SessionSectionPorts } from './session-section.ts';
import {
  type AiSectionPorts,
  renderAiSection,
  renderDebuggingSection,
  renderNotificationsSection,
} from './small-sections.ts';
import { renderTerminalSection, type TerminalSectionPorts } from './terminal-section.ts';

/**
 * An intersection, so one object serves all four sections and must meet the demands of each.
 * `themes` is required by the interface section and is therefore required here, while the session
 * section's ports may all be left out.
 */
export type SettingsSectionPorts = InterfacePorts & SessionSectionPorts & TerminalSectionPorts & AiSectionPorts;

/** The sections that edit the workbench's own settings, in the order in which the screen lists them. */
export function settingsSections(ports: SettingsSectionPorts): readonly SettingsSection[] {
  // The array order is what the screen shows, so moving an entry moves the section. Titles are
  // message keys and not translated texts, which leaves the translation to the screen.
  return [
    {
      id: 'interface',
      title: 'settings.sectionInterface',
      // The closure adds `ports` as a third argument, since `render` is called with just the form
      // and the parent.
      render: (form, parent) => renderInterfaceSection(form, parent, ports),
    },
    { id: 'editor', title: 'settings.sectionEditor', render: renderEditorSection },
    { id: 'files', title: 'settings.sectionFiles', render: renderFilesSection },
    { id: 'search', title: 'settings.sectionSearch', render: renderSearchSection },
    {
      id: 'terminal',
      title: 'settings.sectionTerminal',
      render: (form, parent) => renderTerminalSection(form, parent, ports),
    },
    { id: 'environment', title: 'settings.sectionEnvironment', render: renderEnvironmentSection },
    {
      id: 'session',
      title: 'settings.sectionSession',
      render: (form, parent) => renderSessionSection(form, parent, ports),
    },
    { id: 'debugging', title: 'settings.sectionDebugging', render: renderDebuggingSection },
    { id: 'notifications', title: 'settings.sectionNotifications', render: renderNotificationsSection },
    { id: 'ai', title: 'settings.sectionAi', render: (form, parent) => renderAiSection(form, parent, ports) },
  ];
}
