import type { HostServiceGrant } from '../../../plugin-host/services/authority/host-service-broker.ts';
import type { HostCodecPool } from '../../../plugin-host/services/contract.ts';
import type { HostServiceInspectionPorts as Ports } from '../../../plugin-host/services/inspection.ts';

/** What the state of a host service is asked of. */
export interface HostServiceProbeCollaborators {
  hostSourceCodec: HostCodecPool;
  /** Null for a grant that is none of the host's own services. */
  inspectNativeHostService(grant: HostServiceGrant): ReturnType<NonNullable<Ports['reviewed']>>;
}

export const NO_HOST_SERVICE_PROBES: HostServiceProbeCollaborators = {
  hostSourceCodec() {
    throw new Error('host_codec_pool_unavailable');
  },
  inspectNativeHostService: () => null,
};
