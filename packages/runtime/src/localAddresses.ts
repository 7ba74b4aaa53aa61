import { BlockList, isIPv6 } from 'node:net'
import { networkInterfaces } from 'node:os'

/** This machine, its neighbours, and what leads to no single machine. */
const LOCAL_NETWORKS = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
  '::/127',
  '64:ff9b::/96',
  'fc00::/7',
  'fe80::/10',
  'fec0::/10',
  'ff00::/8',
]

function listOf(networks: readonly string[]): BlockList {
  const list = new BlockList()
  for (const network of networks) {
    const [address = '', bits] = network.split('/')
    list.addSubnet(address, Number(bits), isIPv6(address) ? 'ipv6' : 'ipv4')
  }
  return list
}

const local = listOf(LOCAL_NETWORKS)

/** This machine may have addresses that the whole world reaches. They change with the network that it is in. */
const ownNetworks = (): BlockList =>
  listOf(Object.values(networkInterfaces()).flatMap((all = []) => all.flatMap(({ cidr }) => cidr ?? [])))

/** An object, so that tests can let a server of their own pass for a public one. */
export const addresses = {
  isLocal: (address: string): boolean => {
    const kind = isIPv6(address) ? 'ipv6' : 'ipv4'
    return local.check(address, kind) || ownNetworks().check(address, kind)
  },
}
