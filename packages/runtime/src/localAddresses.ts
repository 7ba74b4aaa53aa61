import { BlockList, isIPv6 } from 'node:net'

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

const local = new BlockList()
for (const network of LOCAL_NETWORKS) {
  const [address = '', bits] = network.split('/')
  local.addSubnet(address, Number(bits), isIPv6(address) ? 'ipv6' : 'ipv4')
}

/** An object, so that tests can let a server of their own pass for a public one. */
export const addresses = {
  isLocal: (address: string): boolean => local.check(address, isIPv6(address) ? 'ipv6' : 'ipv4'),
}
