import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { heard } from "#test/call-probe.ts";
import { threeWindows } from "#test/call-windows.ts";

test("a call moves to the server and back without anybody dropping out", { timeout: 240_000 }, async () => {
  const { ada, bea, cleo, gid, relay } = await threeWindows(undefined, { from: 3, port: 0 });
  const members = [ada, bea, cleo];
  const hums = members.map(({ pitch }) => pitch);
  type Member = (typeof members)[number];
  const hearEachOther = async (...present: Member[]) => {
    for (const { page, pitch } of present) {
      const others = present.map((other) => other.pitch).filter((other) => other !== pitch);
      await expect.poll(() => heard(page, hums), { timeout: 60_000 }).toEqual(others);
    }
  };
  const onServer = ({ page }: Member) =>
    inWindow(page, ({ calls }) => [...(calls.group.current?.legs.values() ?? [])].map((leg) => leg.onServer));
  const join = ({ page }: Member) => inWindow(page, ({ calls }, gid) => calls.group.join(gid), gid);

  await inWindow(ada.page, ({ calls }, gid) => calls.group.start(gid), gid);
  for (const member of [bea, cleo]) {
    await inWindow(
      member.page,
      (app, gid) => app.until(() => app.calls.group.infoFor(gid) !== undefined),
      gid,
    );
    expect(await join(member)).toBe(true);
  }
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([true, true]);
  await hearEachOther(...members);

  await inWindow(cleo.page, ({ calls }) => calls.group.leave());
  await hearEachOther(ada, bea);
  await join(cleo);
  await hearEachOther(...members);
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([true, true]);

  await relay.callServer.stop();
  for (const member of members)
    await expect.poll(() => onServer(member), { timeout: 60_000 }).toEqual([false, false]);
  await hearEachOther(...members);
});
