/** The content of a GLCK container. Certificates and key are base64 of DER. */
export interface GlckItems {
  certificate?: string;
  certificateChain: string[];
  privateKey?: string;
}

/** What imports and exports need of the GLCK containers, which build on this folder. */
export interface GlckContainers {
  read(datab64: string, password: string): Promise<GlckItems>;
  /** Gives the base64 of the container. */
  write(items: GlckItems, password: string, encAlgo: string): Promise<string>;
}

export let glckContainers: GlckContainers;

/** Called once at start. */
export function connectGlckContainers(containers: GlckContainers): void {
  glckContainers = containers;
}
