import { expect, test, vi } from "vitest";
import { atHome, inWindow } from "./at-home.ts";
import { emptyFolder } from "./folder.ts";
import { goToSettings } from "./in-settings.ts";
import { startRelay } from "./relay.ts";
import { launched } from "./window.ts";
import { Wire } from "./wire.ts";
import { toPublicSide } from "./zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("after a start without a line, nothing is said to be missing that nobody could be asked for", async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const wire = new Wire(relay.url);
  const url = { value: await wire.url() };
  const { page } = await atHome({ width: 1440, height: 900 }, Object.create(relay, { url }));
  await toPublicSide(page, "ana");
  const id = await inWindow(page, async ({ devices, zidure }) => {
    await devices.setDeviceApproval(true);
    const look = { title: "Sea people", blurb: "", rules: "", adult: false, topics: ["nature"] };
    const terms = { ...look, handle: "sea_people", hidden: true, prices: {} };
    const { id = "" } = await zidure.communities.settings.createCommunity(terms);
    await zidure.communities.posting.postToCommunity(id, "High tide");
    await zidure.followLists.setFollowListsPublic(false);
    await zidure.v4Document.saved();
    return id;
  });
  wire.refuse();
  await page.reload();
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());

  const unread = page.getByText("Could not load", { exact: true });
  await inWindow(page, ({ home }) => home.show(2));
  await page.getByTestId("v4-rail-4").click();
  await unread.waitFor();
  expect(await page.getByText("Hidden until your first post").count()).toBe(0);
  await page.getByTestId("v4-follow-count-followers").click();
  await page.getByTestId("v4-follows-tab-followers").waitFor();
  expect(await page.getByTestId("v4-follows-public").count()).toBe(0);
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-rail-5").click();
  await unread.waitFor();
  await page.getByTestId(`v4-side-${id}`).click();
  await page.getByRole("button", { name: "Conductor Tools" }).click();
  await page.getByTestId("v4-tools-requests").getByRole("button").click();
  await page.getByRole("heading", { name: "Requests" }).waitFor();
  await unread.waitFor();

  const home = () => inWindow(page, ({ navigation }) => navigation.goHome());
  const unknown = page.getByText("Your devices show here once Velmura is connected.");
  for (const title of ["Sync my devices", "Send my chats to my new device"]) {
    await home();
    await goToSettings(page, "Back-Up & Storage", title);
    await unknown.waitFor();
  }
  await home();
  await goToSettings(page, "Account", "Linked devices");
  await unknown.waitFor();
  const approval = page.getByRole("switch", { name: "Approve new devices" });
  expect(await approval.count()).toBe(0);

  const release = relay.test.holdRequests(`/api/echo/${id}/sealed`);
  wire.mend();
  await approval.waitFor();
  await home();
  await inWindow(page, ({ home }) => home.show(2));
  await page.getByTestId("v4-rail-4").click();
  await page.getByRole("button", { name: "Refresh" }).click();
  await inWindow(page, (app) => {
    const { posts, profile } = app.zidure;
    return app.until(() => posts.fetchedAt(profile.myVoiceId ?? "") > 0);
  });
  const profile = page.getByTestId("v4-profile");
  await profile.getByLabel("Loading…").or(profile.getByText("Nothing yet")).waitFor();
  expect(await profile.getByText("Nothing yet").count()).toBe(0);
  release();
  await profile.getByText("High tide").waitFor();
});
