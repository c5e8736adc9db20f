import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import { isCanonicalIpv4 } from '../../contracts/network-access.ts'

export type DesktopNetworkInterfaces = Readonly<
  Record<string, readonly Pick<NetworkInterfaceInfo, 'address' | 'family' | 'internal'>[] | undefined>
>

/** Sampled once per start: the trusted hosts, the certificate and the edge must all name the same addresses. */
export function desktopLanAddresses(
  interfaces: DesktopNetworkInterfaces = networkInterfaces(),
): readonly string[] {
  const addresses = Object.values(interfaces)
    .flatMap((entries) => entries ?? [])
    .filter(({ address, family, internal }) => family === 'IPv4' && !internal && isCanonicalIpv4(address))
    .map(({ address }) => address)
  return Object.freeze([...new Set(addresses)].sort())
}
