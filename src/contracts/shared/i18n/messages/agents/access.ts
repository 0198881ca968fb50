import type { Messages } from '../../catalogue.ts';

/** What the host asks before agents get at something new. */
export const agentAccessQuestions = {
  mcpSignInTitle: { en: 'MCP authorization', ru: 'Авторизация MCP' },
  mcpSignInHint: {
    en: 'Open a protected sign-in window for this server?',
    ru: 'Открыть защищённое окно входа для этого сервера?',
  },
  mcpSignInConfirm: { en: 'Sign in', ru: 'Войти' },
  agentRouteTitle: { en: 'Open a route for an agent', ru: 'Открыть доступ агенту' },
  agentRouteMessage: {
    en: 'Let the agent of this task call tools of this window?',
    ru: 'Разрешить агенту этой задачи вызывать инструменты этого окна?',
  },
  agentRouteDetail: {
    en: 'It can call {{tools}} until the task ends or you close the route. Its address and token are copied for you to hand over.',
    ru: 'Он сможет вызывать {{tools}}, пока задача не закончится или вы не закроете доступ. Адрес и токен будут скопированы, чтобы вы их передали.',
  },
  agentRouteConfirm: { en: 'Open the route', ru: 'Открыть доступ' },
} as const satisfies Messages;
