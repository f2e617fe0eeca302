import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

type Listing = NodeJS.Dict<Pick<NetworkInterfaceInfo, 'address' | 'family' | 'internal'>[]>;

/** Addresses that a machine gives itself, and those of the tunnels of proxy programs: no phone reaches them. */
const UNREACHABLE = /^(169\.254|198\.1[89])\./;
const HOME_NETWORKS = [/^192\.168\./, /^172\.(1[6-9]|2\d|3[01])\./, /^10\./];

/** The address under which a phone nearby most likely reaches this machine. */
export function pickLanIP(listing: Listing = networkInterfaces()): string | undefined {
  const addresses = listOutsideAddresses(listing).filter((address) => !UNREACHABLE.test(address));
  return HOME_NETWORKS.flatMap((network) => addresses.filter((address) => network.test(address)))[0] ?? addresses[0];
}

export function getLanIP(): string | undefined {
  return listOutsideAddresses(networkInterfaces())[0];
}

export function listOutsideAddresses(listing: Listing = networkInterfaces()): string[] {
  return Object.values(listing)
    .flatMap((entries = []) => entries)
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
}
