import type { Service } from '../core/service';

/** By name, in the order in which they are listed, started and stopped. The commands read it, `ServiceManager` fills it. */
export const registeredServices = new Map<string, Service>();
