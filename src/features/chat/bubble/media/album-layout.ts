import type { Message } from "#records/message.ts";

export interface AlbumTile {
  /** Its place in a grid of two by two, as CSS writes it: top / left / bottom / right. */
  readonly area: string;
  /** None while its item hasn't come. */
  readonly member: Message | undefined;
  /** How many items have no tile. Only the last one says so. */
  readonly more: number;
}

/** As bits. */
export const allPlaces = -1;

const areasByCount = [
  ["1 / 1 / 3 / 3"],
  ["1 / 1 / 3 / 2", "1 / 2 / 3 / 3"],
  ["1 / 1 / 2 / 2", "2 / 1 / 3 / 2", "1 / 2 / 3 / 3"],
  ["1 / 1 / 2 / 2", "1 / 2 / 2 / 3", "2 / 1 / 3 / 2", "2 / 2 / 3 / 3"],
];

/**
 * Up to four tiles. Each item has its place from the start, so nothing moves while the others arrive. Those that were deleted have
 * none: `gone` has their places as bits.
 */
export function albumTiles(members: readonly Message[], announced: number, gone = 0): AlbumTile[] {
  const byPlace = new Map(members.map((member) => [member.albumIdx ?? 0, member]));
  const places = Array.from({ length: Math.max(announced, members.length, 1) }, (_, place) => place).filter(
    (place) => byPlace.has(place) || !(gone & (1 << place)),
  );
  const areas = areasByCount[Math.min(places.length, areasByCount.length) - 1] ?? [];
  return areas.map((area, tile) => {
    const place = places[tile] ?? tile;
    const more = tile === areas.length - 1 ? places.length - areas.length : 0;
    // Without its own item, the last tile takes one of those behind it. Else there might be no way to open them.
    const behind = more > 0 ? members.find(({ albumIdx = 0 }) => albumIdx > place) : undefined;
    return { area, member: byPlace.get(place) ?? behind, more };
  });
}
