/*
 * Lends and retakes the reserve ten times on a small, full disk, and is skipped where no such disk
 * can be had.
 */
import { statSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { smallDisk } from "#test/small-disk.ts";
import { keptRoom } from "../../database.ts";
import { giveRoom, keepRoom } from "./disk-room.ts";

test("the room for deleting is as large after it was lent, however often, while another program takes what is free", async ({
  skip,
}) => {
  const folder = await smallDisk(10_000_000);
  if (!folder) return skip();
  keepRoom(folder);
  const { size } = statSync(`${folder}/${keptRoom}`);
  for (let lent = 0; lent < 10; lent++) {
    // Each film asks for as much as the whole reserve, so anything left free between rounds would
    // be taken.
    expect(() => writeFileSync(`${folder}/film${lent}`, new Uint8Array(size))).toThrow("ENOSPC");
    giveRoom(folder);
    keepRoom(folder);
  }
  expect(statSync(`${folder}/${keptRoom}`).size).toBe(size);
});
