/**
 * Who gives way to a newcomer once all places are taken: the last of the network that has most of them. Nobody does when the
 * newcomer's own has as many, or one less.
 */
export function whoGivesWay<Guest>(
  guests: readonly Guest[],
  networkOf: (guest: Guest) => string,
  newcomers: string,
): Guest | undefined {
  const networks = guests.map(networkOf);
  const places = new Map([[newcomers, 0]]);
  for (const network of networks) places.set(network, (places.get(network) ?? 0) + 1);
  const [largest, most] = [...places].reduce((one, other) => (other[1] > one[1] ? other : one));
  return most > (places.get(newcomers) ?? 0) + 1 ? guests[networks.lastIndexOf(largest)] : undefined;
}
