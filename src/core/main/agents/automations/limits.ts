/** It stands alone, because every start of the host looks for the file. */
export const AUTOMATION_STORE_FILENAME = 'agent-automations.json';
