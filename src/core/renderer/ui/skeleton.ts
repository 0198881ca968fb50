/*
 * Creates the static frame of the window and returns its elements, so that the parts receive them
 * directly and need not search the page. Small builders make one region each, and `buildSkeleton`
 * joins them, attaches them to the body and has the labels translated. Labels are kept as message
 * keys in `data-i18n` attributes, while elements whose text depends on state start empty and carry
 * no key. Docks, explorer, welcome screen and bottom panel start hidden.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import './frame/frame.css';
import { element } from './kit/element.ts';
import { icon, type IconName } from './kit/icon.ts';
import { applyDomTranslations } from './kit/translate-page.ts';
import { productMark } from './titlebar/product-mark.ts';

/** The elements of the page that its parts fill, each under the id that style sheets and tests know it by. */
export type Skeleton = ReturnType<typeof buildSkeleton>;

/**
 * Builds the empty workbench into the page. Its labels name their messages, so that `applyDomTranslations` keeps them
 * in the language of the interface.
 */
export function buildSkeleton(body: HTMLElement = document.body) {
  const titlebar = buildTitlebar();
  const leftDock = buildDock('left');
  const rightDock = buildDock('right');
  const explorer = buildExplorer();
  const groups = element('div', { id: 'groups' });
  const welcome = element('section', { id: 'welcome', class: 'hidden' });
  const bottomPanel = buildBottomPanel();
  const statusBar = buildStatusBar();
  // `groups` and `welcome` are siblings, so one can take the place of the other above the bottom
  // panel and the status bar.
  const mainArea = element('main', { id: 'main-area' }, groups, welcome, bottomPanel.panel, statusBar.bar);
  const app = element(
    'div',
    { id: 'app' },
    leftDock.bar,
    leftDock.panel,
    explorer.panel,
    mainArea,
    rightDock.panel,
    rightDock.bar,
  );
  // Attached before translating, because `applyDomTranslations` is given the body. What the body
  // already holds stays, so a second call would repeat every id.
  body.append(titlebar.container, app);
  applyDomTranslations(body);
  return {
    app,
    titlebar,
    docks: { left: leftDock, right: rightDock },
    explorer,
    mainArea,
    groups,
    welcome,
    bottomPanel,
    statusBar,
  };
}

function buildTitlebar() {
  const menu = iconButton('titlebar-menu', 'menu', 'titlebar.mainMenu');
  menu.setAttribute('aria-haspopup', 'menu');
  // Has no message key: the name of the folder is written here and a change of language must not
  // replace it.
  const projectName = element('span', { id: 'titlebar-project-name' });
  const chevron = icon('chevron-down');
  chevron.classList.add('chevron');
  const project = element(
    'button',
    { id: 'titlebar-project', type: 'button', 'data-i18n-title': 'titlebar.switchProject' },
    element('span', { id: 'titlebar-project-mark' }, productMark('mark')),
    projectName,
    chevron,
  );
  const pluginsLeft = element('div', { id: 'titlebar-plugins-left' });
  const pluginsRight = element('div', { id: 'titlebar-plugins-right' });
  const settings = iconButton('titlebar-settings', 'settings', 'settings.title');
  const bar = element(
    'div',
    { id: 'titlebar' },
    menu,
    project,
    pluginsLeft,
    element('div', { class: 'titlebar-drag' }),
    pluginsRight,
    settings,
  );
  const container = element('header', { id: 'titlebar-container' }, bar);
  return { container, menu, project, projectName, pluginsLeft, pluginsRight, settings };
}

function buildDock(side: 'left' | 'right') {
  // The ids are not symmetrical: the right bar is plain `activitybar`, while the panels are
  // `leftpanel` and `rightpanel`.
  const barId = side === 'left' ? 'activitybar-left' : 'activitybar';
  const bar = element('nav', { id: barId, class: 'hidden', 'data-i18n-aria': `panels.${side}Bar` });
  // Empty and without a key, unlike the title of the explorer, since a dock has no fixed content
  // to be named after.
  const title = element('h2', { id: `${side}panel-title` });
  const close = panelButton('close', 'sidebar.close', `${side}panel-close`);
  const content = element('div', { id: `${side}panel-content` });
  const resizer = element('div', { id: `${side}panel-resizer`, class: 'panel-resizer' });
  const header = element('div', { id: `${side}panel-header` }, title, close);
  const panel = element('aside', { id: `${side}panel`, class: 'hidden' }, header, content, resizer);
  return { bar, panel, title, close, content, resizer };
}

function buildExplorer() {
  const search = panelButton('search', 'sidebar.search', 'sidebar-search');
  const expandAll = panelButton('expand-all', 'sidebar.expandAll', 'sidebar-expand-all');
  const collapseAll = panelButton('collapse-all', 'sidebar.collapseAll', 'sidebar-collapse-all');
  const refresh = panelButton('refresh', 'sidebar.refresh', 'sidebar-refresh');
  const title = element('h2', { id: 'sidebar-title', 'data-i18n': 'sidebar.title' });
  const header = element('div', { id: 'sidebar-header' }, title, search, expandAll, collapseAll, refresh);
  const tree = element('div', { id: 'file-tree' });
  const resizer = element('div', { id: 'sidebar-resizer', class: 'panel-resizer' });
  const panel = element('aside', { id: 'sidebar', class: 'hidden' }, header, tree, resizer);
  return { panel, header, search, expandAll, collapseAll, refresh, tree, resizer };
}

/**
 * Only the tab list and the close button are made here; the panel holds no view until one is
 * added.
 */
function buildBottomPanel() {
  const tabs = element('div', { class: 'v-tabs', role: 'tablist', 'data-i18n-aria': 'panels.bottom' });
  const close = panelButton('close', 'panels.hide', 'bottompanel-close');
  const bar = element('div', { class: 'panel-bar' }, tabs, element('div', { class: 'panel-actions' }, close));
  const resizer = element('div', { id: 'bottompanel-resizer', class: 'panel-resizer horizontal' });
  const panel = element('section', { id: 'bottompanel', class: 'hidden' }, bar, resizer);
  return { panel, tabs, close, resizer };
}

function buildStatusBar() {
  // Gives ids such as `status-left`.
  const slot = (name: string) => element('div', { id: `status-${name}` });
  // The keys are also the type `StatusSlot`, so a key added here becomes a slot that
  // `StatusBar.set` accepts. Their order is the order on the bar.
  const slots = {
    left: slot('left'),
    plugins: slot('plugins'),
    update: slot('update'),
    notify: slot('notify'),
    right: slot('right'),
  };
  // Kept out of `slots`, so that `StatusBar` cannot be told to fill it.
  const offers = slot('offers');
  // `left` is split off to put `offers` right behind it: left, offers, plugins, update, notify,
  // right.
  const { left, ...others } = slots;
  return { bar: element('footer', { id: 'statusbar' }, left, offers, ...Object.values(others)), slots, offers };
}

function iconButton(id: string, name: IconName, labelKey: MessageKey): HTMLButtonElement {
  return element('button', { id, type: 'button', ...named(labelKey) }, icon(name));
}

/**
 * Takes the id last, whereas `iconButton` takes it first.
 */
function panelButton(name: IconName, labelKey: MessageKey, id: string): HTMLButtonElement {
  return element('button', { id, type: 'button', class: 'v-btn v-ghost v-icon', ...named(labelKey) }, icon(name));
}

/**
 * One message serves as tooltip and as accessible name, which a button with nothing but an icon
 * needs.
 */
function named(key: MessageKey) {
  return { 'data-i18n-title': key, 'data-i18n-aria': key };
}
