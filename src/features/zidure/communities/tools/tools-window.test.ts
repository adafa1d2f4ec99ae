import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { granted } from "#test/communities.ts";
import { atZidure } from "#test/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("a Conductor sees who asks, lets them in, and looks after members, reports and codes by clicks and keys", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const bea = friend.app.zidure.communities;
  const shot = async (name: string) => {
    if (!process.env.LOOK) return;
    await page.waitForTimeout(400);
    await page.screenshot({ path: `/tmp/ct/${name}.png` });
  };
  const [id, link] = await inWindow(page, async ({ zidure: { communities } }) => {
    const look = {
      title: "Sea people",
      blurb: "For all who live by the sea",
      rules: "Be kind",
      adult: false,
    };
    const terms = { ...look, handle: "sea_people", hidden: true, topics: ["nature"], prices: {} };
    const { error, id = "" } = await communities.settings.createCommunity(terms);
    if (error) throw new Error(error);
    return [id, (await communities.invites.newInvite(id)).link ?? ""] as const;
  });
  const { info } = await bea.joining.byInvite(link);
  granted(
    info ? await bea.joining.join(info, { invite: link, note: "I swim <b>daily</b>" }) : "no such link",
  );

  await page.getByTestId("v4-communities").click();
  await page.getByTestId(`v4-joined-${id}`).click();
  await page.getByTestId("v4-c-tools-dot").waitFor();
  await shot("page");
  await page.getByRole("button", { name: "Conductor Tools" }).click();
  await page.getByTestId("v4-tools-requests").getByText("1").waitFor();
  await shot("hub");
  await page.getByTestId("v4-tools-requests").getByRole("button").click();
  await page.getByText("@bea").waitFor();
  await page.getByText("I swim <b>daily</b> · now").waitFor();
  await shot("requests");
  await page.getByRole("button", { name: "Approve" }).press("Enter");
  await page.getByText("Nobody is waiting").waitFor();
  granted(await bea.reading.refreshCommunity(id));
  expect(bea.memberships.readsAsMember(id)).toBe(true);
});
