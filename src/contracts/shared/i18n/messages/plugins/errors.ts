import type { Messages } from '../../catalogue.ts';
import { packageFiles } from '../plugin-errors/package-files.ts';
import { access } from '../plugin-errors/access.ts';
import { archives } from '../plugin-errors/archives.ts';
import { installation } from '../plugin-errors/installation.ts';
import { activation } from '../plugin-errors/activation.ts';
import { commands } from '../plugin-errors/commands.ts';
import { storedData } from '../plugin-errors/stored-data.ts';
import { tiers } from '../plugin-errors/tiers.ts';
import { admission } from '../plugin-errors/admission.ts';
import { native } from '../plugin-errors/native.ts';
import { rows } from '../plugin-errors/rows.ts';
import { manifest } from '../plugin-errors/manifest.ts';
import { locales } from '../plugin-errors/locales.ts';
import { views } from '../plugin-errors/views.ts';
import { fileTypes } from '../plugin-errors/file-types.ts';
import { markdown } from '../plugin-errors/markdown.ts';
import { terminals } from '../plugin-errors/terminals.ts';
import { visuals } from '../plugin-errors/visuals.ts';
import { keysAndMenus } from '../plugin-errors/keys-and-menus.ts';
import { barItems } from '../plugin-errors/bar-items.ts';
import { settingPresentation } from '../plugin-errors/setting-presentation.ts';
import { languages } from '../plugin-errors/languages.ts';
import { servers } from '../plugin-errors/servers.ts';

/** Why a plugin package is refused. Each family of rules keeps its texts in a file of the folder `plugin-errors`. */
export const pluginErrors = {
  // The manifest as a whole
  ...manifest,
  ...packageFiles,
  ...archives,
  ...installation,
  ...access,
  ...activation,
  ...commands,
  ...storedData,
  ...tiers,
  ...admission,
  ...rows,
  ...native,
  // What a plugin puts into the workbench
  ...locales,
  ...views,
  ...fileTypes,
  ...markdown,
  ...terminals,
  ...visuals,
  ...keysAndMenus,
  ...barItems,
  ...settingPresentation,
  ...languages,
  ...servers,
} satisfies Messages;
