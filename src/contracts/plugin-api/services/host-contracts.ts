/** The services that the host serves itself, as the catalogue stocks them and a package pins them. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { AGENT_SESSION_OPERATIONS, AGENT_SESSION_REVIEW_OPERATIONS } from '../agents/session-operations.ts';
import { AGENT_SESSIONS_COORDINATE } from '../agents/tasks/consent.ts';

export interface HostServiceContract {
  readonly coordinate: string;
  readonly contractVersion: number;
  readonly contractDigest: string;
  readonly operations: readonly string[];
  readonly address: 'own-deployment';
  readonly credential: 'none';
}

/**
 * The digest stands for the meaning of the operations, not for their number: an operation may be added to a contract.
 * One whose input or answer changes needs a new version, beside which the old one stays as long as packages pin it.
 */
function contract(coordinate: string, contractVersion: number, operations: readonly string[]): HostServiceContract {
  const contractDigest = `sha256:${sha256Hex(`vorn-host-service-contract@1\0${coordinate}\0${contractVersion}`)}`;
  return Object.freeze({
    coordinate,
    contractVersion,
    contractDigest,
    operations: Object.freeze([...operations]),
    address: 'own-deployment',
    credential: 'none',
  });
}

export const AGENT_SESSIONS_CONTRACT = contract(AGENT_SESSIONS_COORDINATE, 1, [
  ...AGENT_SESSION_OPERATIONS,
  ...AGENT_SESSION_REVIEW_OPERATIONS,
]);
export const AGENT_SESSIONS_CONTRACT_DIGEST = AGENT_SESSIONS_CONTRACT.contractDigest;

export const MANAGED_AGENT_RUNTIME_CONTRACT = contract('vorn.services.managed-agent-runtime', 1, [
  'start',
  'stop',
  'status',
  'retire',
  'present',
]);
export const MANAGED_AGENT_RUNTIME_COORDINATE = MANAGED_AGENT_RUNTIME_CONTRACT.coordinate;
export const MANAGED_AGENT_RUNTIME_HOST_SERVICE_CONTRACT_DIGEST = MANAGED_AGENT_RUNTIME_CONTRACT.contractDigest;

export const SSH_AGENT_CONTRACT = contract('vorn.services.ssh-agent', 1, ['listKeys', 'addKey']);

export const HOST_SERVICE_CONTRACTS: readonly HostServiceContract[] = Object.freeze([
  AGENT_SESSIONS_CONTRACT,
  MANAGED_AGENT_RUNTIME_CONTRACT,
  SSH_AGENT_CONTRACT,
]);
