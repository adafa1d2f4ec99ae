/*
 * Checks which URLs may be opened and which paths are passed on, with a fake web client that notes
 * each URL and answers 401.
 */
import { expect, test } from "vitest";
import type { Http } from "../../platform.ts";
import { CarriedCallServers } from "./carried-call-servers.ts";

test("a page reaches the call server of its own call, and nothing else there or elsewhere", async () => {
  const asked: string[] = [];
  const send = async ({ url }: { url: string }) => {
    asked.push(url);
    return { status: 401, close: async () => {} };
  };
  const servers = new CarriedCallServers({ send } as unknown as Http);
  for (const url of ["ws://calls.example", "https://calls.example", "calls.example"])
    await expect(servers.open(url)).rejects.toMatchObject({ code: "refused" });

  const { address, close } = await servers.open("wss://calls.example");
  expect(await servers.ask(`${address}/rtc/validate?access_token=t`)).toBe(401);
  // The right address with another path, a path that climbs out, another host behind an @, and an
  // address that was never given out.
  const elsewhere = [
    `${address}/api/health`,
    `${address}/rtc/validate/../../api/health`,
    `${address}@other.example/rtc/validate`,
    "/call-server/00/rtc/validate",
  ];
  // The fake would say 401, so a 404 shows that nothing was sent.
  for (const path of elsewhere) expect(await servers.ask(path)).toBe(404);
  await close();
  expect(await servers.ask(`${address}/rtc/validate`)).toBe(404);
  expect(asked).toEqual(["https://calls.example/rtc/validate?access_token=t"]);
});
