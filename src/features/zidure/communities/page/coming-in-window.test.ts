/*
 * Plays out two ways into a community in a browser window, while a friend's app, driven directly
 * through its own objects, acts as the Conductor on the same relay. The steps build on one
 * another: what the friend posts, prices or hides is changed there first and then looked for in
 * the window after a refresh. The first test goes through a request, a cancelled leave, a real one
 * and the return to a community of the user's own. The second enters by a code and finds the
 * earlier posts sealed.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { gone, setInFront } from "#test/window.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { openWallet } from "#test/zidure/velm.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// Three minutes, since a test here walks through many steps of a running window one after another.
vi.setConfig({ testTimeout: 180_000 });

test("somebody comes in by what a friend has shared, and back into a paid community of their own without paying", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const bea = friend.app.zidure.communities;
  // Not hidden at first, so that the later switch to hidden can show the page changing to its
  // locked form.
  const id = await communityOf(friend, [], { hidden: false });
  // Puts the whole shared sentence into the search and not the bare link, so the search has to
  // find the link within the text.
  const openShared = async (link: string | undefined) => {
    await page.getByTestId("v4-search").fill(`Find :::it in Zidure on Velmura velmura-community:${link}`);
    await page.keyboard.press("Enter");
    await page.getByTestId("v4-c-join").click();
  };
  await page.getByTestId("v4-tab-2").click();
  await openShared(bea.invites.linkOf(id));
  await page.getByText("Your name and @handle go to its Conductors only.").waitFor();
  // Join has been tapped, but the dialog that says who sees the name comes first. Until it is
  // confirmed, no request may have reached the relay.
  expect(relay.test.asked.has(`/api/echo/${id}/join`)).toBe(false);
  await page.getByRole("dialog").getByRole("button", { name: "Join" }).click();
  await page.getByText("Requested — the Conductor will look at it.").waitFor();
  // The friend's app has to load the request before `requestsOf` can list it.
  granted(await bea.reading.refreshCommunity(id, { anew: true }));
  const [request] = bea.staff.requestsOf(id);
  granted(await bea.staff.decide(id, request?.member ?? "", "approve", request?.box));
  granted(await bea.posting.postToCommunity(id, "A second ago"));
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByTestId("v4-c-joined").waitFor();
  await page.getByText("A second ago").waitFor();

  // It has begun to cost something since, so whoever leaves can't simply come back.
  await openWallet(relay);
  granted(await bea.settings.updateSettings(id, { prices: { once: 30 } }));
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByText("30 Velm once").waitFor();
  await page.getByTestId("v4-c-joined").click();
  await page.getByTestId("v4-c-leave").click();
  await page.getByText("To come back, you would have to pay the full price.").waitFor();
  await page.keyboard.press("Enter");
  await gone(page.getByRole("dialog"));
  // Enter closes the dialog without leaving: it is gone, and the membership is still active.
  expect(
    await inWindow(page, ({ zidure }, id) => zidure.communities.memberships.mine.get(id)?.state, id),
  ).toBe("active");

  // What the user knows of it is from before.
  granted(await inWindow(page, ({ zidure }, id) => zidure.communities.joining.leave(id), id));
  granted(await bea.settings.updateSettings(id, { hidden: true }));
  await page.getByRole("button", { name: "Refresh" }).click();
  await page.getByTestId("v4-c-locked").waitFor();
  await page.getByText("Exclusive", { exact: true }).waitFor();

  // Runs inside the window, so this community belongs to the user and not to the friend. It is
  // hidden and costs 30 a month, which makes its link the way back that is tried below.
  const own = await inWindow(page, async ({ zidure: { communities } }) => {
    const look = { title: "Cooks", blurb: "", rules: "", adult: false, topics: ["food"], hidden: true };
    const terms = { ...look, handle: "cooks", prices: { month: 30 } };
    const { id = "" } = await communities.settings.createCommunity(terms);
    const { link } = await communities.invites.newInvite(id);
    // As after a start with the words alone.
    communities.memberships.remove(id);
    return link;
  });
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await openShared(own);
  await page.getByTestId("v4-pay-join").click();
  await page.getByTestId("v4-pay-sheet").waitFor({ state: "detached" });
  // The page draws the tools for staff alone, so seeing them shows that the user is back as one
  // who runs the community.
  await page.getByTestId("v4-c-tools").waitFor();
});

test("in a wide window, a code leads into a community whose earlier posts are sealed, and a form has the only button that creates", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 1280, height: 800 } });
  const bea = friend.app.zidure.communities;
  const id = await communityOf(friend);
  // Posted before the key changes. The newcomer won't hold the key to it, which is what brings up
  // the sentence awaited at the end.
  granted(await bea.posting.postToCommunity(id, "Before"));
  // As after somebody has left.
  relay.zidure.store.run("UPDATE communities SET rekey = 1 WHERE id = ?", id);
  granted(await bea.reading.refreshCommunity(id, { anew: true }));
  const { codes } = await bea.invites.makeCodes(id, 30, 1);

  const create = page.getByTestId("v4-rail-create");
  await page.getByTestId("v4-rail-4").click();
  await page.getByText("My Communities").click();
  await page.getByRole("button", { name: "Start a community" }).click();
  // One chosen topic is enough for the form to hold something, so going back asks whether to
  // discard it.
  await page.getByTestId("v4-create-topic-nature").click();
  expect(await create.isDisabled()).toBe(true);
  await page.getByTestId("v4-create-back").click();
  await page.getByRole("button", { name: "Discard", exact: true }).click();
  // Polled, because the button comes free some time after the tap on Discard and not necessarily
  // at once.
  await expect.poll(() => create.isDisabled()).toBe(false);

  await inWindow(page, ({ zidure: { communities } }) => {
    const look = { title: "Cooks", blurb: "", rules: "", adult: false, topics: ["food"], hidden: true };
    return communities.settings.createCommunity({ ...look, handle: "cooks", prices: {} });
  });
  await page.getByTestId("v4-rail-5").click();
  await create.click();
  await page.getByTestId("v4-ctitle").fill("Half a post");
  const side = page.getByTestId("v4-side-joined");
  // An unfinished post blocks starting a community from the side as well, while entering a code
  // stays possible.
  expect(await side.getByRole("button", { name: "Start a community" }).isDisabled()).toBe(true);
  await side.getByRole("button", { name: "Enter an invite code" }).click();
  await page.getByPlaceholder("XXXX-XXXX-XXXX").fill(codes[0] ?? "");
  await page.getByRole("button", { name: "Open" }).click();
  await page.getByTestId("v4-c-join").click();
  expect(await create.isDisabled()).toBe(false);
  await page.getByText("You are in as soon as a Conductor's device is online.").waitFor();
  // The friend's refresh stands for the Conductor's device coming online: it lets the newcomer in.
  granted(await bea.reading.refreshCommunity(id, { anew: true }));
  // Or half a minute later, for whoever stays.
  await setInFront(page, false);
  // Coming back to the front makes the waiting page ask again whether the user is in.
  await setInFront(page, true);
  await page.getByText("You can read what is posted from now on.").waitFor();
});
