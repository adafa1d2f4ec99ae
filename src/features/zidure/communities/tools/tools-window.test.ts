/*
 * Walks one community through its staff pages, with ana as the Conductor in the window and bea
 * acting straight through her app's own objects. It is a single test whose parts build on each
 * other: bea must be let in before she posts, her post must exist before it is reported, and she
 * must be a member before she is promoted, blocked, banned and unbanned. On the way the relay is
 * made to fail once and to hold a spoiled post.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { granted } from "#test/zidure/communities.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";
import { v4TagOf } from "../../avatars/marks.ts";

// Three minutes, since one test makes the whole round of pages.
vi.setConfig({ testTimeout: 180_000 });

test("a Conductor lets somebody in, reads a report, bans its author and makes codes, by clicks and keys", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const bea = friend.app.zidure.communities;
  const [id, link] = await inWindow(page, async ({ zidure: { communities } }) => {
    const look = { title: "Sea people", blurb: "", rules: "", adult: false, topics: ["nature"] };
    const terms = { ...look, handle: "sea_people", hidden: true, prices: {} };
    const { id = "" } = await communities.settings.createCommunity(terms);
    return [id, (await communities.invites.newInvite(id)).link ?? ""] as const;
  });
  const { info } = await bea.joining.byInvite(link);
  // The tags in the note must come out as plain letters, which the wait for the same text in the
  // list of requests checks.
  granted(
    info ? await bea.joining.join(info, { invite: link, note: "I swim <b>daily</b>" }) : "no such link",
  );

  await page.getByTestId("v4-communities").click();
  await page.getByTestId(`v4-joined-${id}`).click();
  await page.getByTestId("v4-c-tools-dot").waitFor();
  await page.getByRole("button", { name: "Conductor Tools" }).click();
  const tool = (name: string) => page.getByTestId(`v4-tools-${name}`);
  const open = (name: string) => tool(name).getByRole("button").press("Enter");
  const back = () => page.getByRole("button", { name: "Back", exact: true }).last().click();
  await tool("requests").getByText("1", { exact: true }).waitFor();
  await open("requests");
  await page.getByText("@bea").waitFor();
  await page.getByText("I swim <b>daily</b> · ").waitFor();
  await page.getByRole("button", { name: "Approve" }).press("Enter");
  await page.getByText("Nobody is waiting").waitFor();
  // bea refreshes after the approval, and her app must then count her as a reader before she
  // posts.
  granted(await bea.reading.refreshCommunity(id));
  expect(bea.memberships.readsAsMember(id)).toBe(true);
  await back();

  granted(await bea.posting.postToCommunity(id, "Rude <i>words</i>"));
  const [post] = bea.memberships.mine.get(id)?.posts ?? [];
  granted(await friend.app.zidure.v4.report(id, post?.id, "abuse", "Look at this", post));
  await page.getByRole("button", { name: "Refresh" }).last().click();
  await tool("reports").getByText("1", { exact: true }).waitFor();
  // Set before the page opens, so that its first fetch gets the 500. It answers once, and Refresh
  // then gets the real list.
  relay.test.answer(`GET /api/echo/${id}/staff/reports`, 500, {}, { times: 1 });
  await open("reports");
  await page.getByText("Could not load").waitFor();
  await page.getByRole("button", { name: "Refresh" }).last().click();
  await page.getByText("Look at this — Rude <i>words</i>").waitFor();
  await page.getByRole("button", { name: "Take down" }).click();
  // Looked for inside the dialog because the row behind it has a button of the same name.
  await page.getByRole("dialog").getByRole("button", { name: "Take down" }).click();
  await page.getByText("No reports").waitFor();
  await back();

  granted(await bea.posting.postToCommunity(id, "Random letters"));
  // The body is overwritten in the store after posting, so the item is listed but cannot be
  // opened. It has to be removable all the same.
  relay.zidure.store.run("UPDATE posts SET body = 'abcd' WHERE status = 'live' AND kind = 'sealed'");
  await back();
  await page.getByRole("button", { name: "Refresh" }).last().click();
  await page.getByText("Could not open this item.").waitFor();
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await page.getByText("Nothing here yet").waitFor();
  await page.getByRole("button", { name: "Conductor Tools" }).click();

  await open("approved-users");
  // The pages of members and of the banned give a person's row the same test id, so this one
  // locator serves on both.
  const member = page.getByTestId(`v4-person-${bea.marks.in(id)}`);
  const act = async (name: string) => {
    await member.getByRole("button", { name: "More" }).press("Enter");
    await page.getByRole("menuitem", { name }).click();
  };
  await act("Make co-Conductor");
  await member.getByText("co-Conductor").waitFor();
  // The row titles a member with these four letters, and the dialogs must show them too, so that
  // the user sees whom the deed is about.
  const letters = v4TagOf(bea.marks.in(id) ?? "").slice(0, 4);
  const isAbout = () => page.getByRole("dialog").getByText(letters, { exact: true }).waitFor();
  await act("Block from posting");
  await isAbout();
  await page.getByRole("button", { name: "For 7 days" }).click();
  // The pattern takes any day, so it holds whenever the test runs.
  await member.getByText(/^Blocked from posting until: \d+ \w{3} \d{4}$/).waitFor();
  await act("Ban");
  await isAbout();
  await page.getByRole("dialog").getByRole("button", { name: "Ban" }).click();
  await member.waitFor({ state: "detached" });
  await back();
  await open("banned-users");
  await member.getByRole("button", { name: "Unban" }).press("Enter");
  await page.getByText("Nobody is banned").waitFor();
  await back();

  await open("invite-codes");
  await page.getByText("No unused codes.").waitFor();
  await page.getByTestId("v4-codes-make").click();
  await page.getByRole("button", { name: "For 30 days" }).click();
  await page.getByRole("button", { name: "10 codes" }).click();
  await page.getByText("UNUSED · 10 /").waitFor();
  const first = page.getByTestId(/^v4-code-/).first();
  const code = await first.getByText(/^\w{4}-\w{4}-\w{4}$/).innerText();
  await first.getByRole("button", { name: code }).click();
  expect(await page.getByTestId("v4-code-shown").innerText()).toBe(code);
  // A code is accepted where the link was before, and the 30 is the period chosen above.
  expect(await bea.joining.byInvite(code)).toMatchObject({ info: { handle: "sea_people", codeDays: 30 } });
});
