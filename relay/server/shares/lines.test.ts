/*
 * Pairs addresses with the line and the network that they should give, among them mapped IPv4,
 * shortened IPv6, a zone, loopback and an empty address.
 */
import { expect, test } from "vitest";
import { lineOf, networkOf } from "./lines.ts";

test.each([
  ["203.0.113.7", "203.0.113.7", "203.0.113.7"],
  ["::ffff:203.0.113.7", "203.0.113.7", "203.0.113.7"],
  ["2001:db8:1:2:3:4:5:6", "2001:db8:1:2::", "2001:db8:1::"],
  ["2001:0DB8:1:2::9", "2001:db8:1:2::", "2001:db8:1::"],
  ["2001:db8::9", "2001:db8:0:0::", "2001:db8:0::"],
  ["fe80::1%eth0", "fe80:0:0:0::", "fe80:0:0::"],
  ["::1", "127.0.0.1", "127.0.0.1"],
  ["", "", ""],
])("%s belongs to the line %s, and to the network %s", (address, line, network) => {
  expect(lineOf(address)).toBe(line);
  // `Shares` hands the name of a line to `networkOf`, so a name has to stay itself.
  expect(lineOf(line)).toBe(line);
  expect(networkOf(address)).toBe(network);
});
