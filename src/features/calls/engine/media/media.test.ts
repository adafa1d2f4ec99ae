/*
 * Runs pairs of simulated phones through calls and checks what each side sends, and believes of
 * the other, when a camera or screen is refused, missing, late or cut off from the relay. The
 * tests act through the engines, let the clock settle or skip so that messages and timers run,
 * then compare open devices, the track being sent and the call state. Camera and screen share one
 * video lane, so much turns on which of them is on it.
 */
import { expect, test } from "vitest";
import { callOf, engineOf, forge, inCall, phasesOf, pickUp, ring } from "#test/calls/calls.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

/** The device whose pictures leave. */
function sent({ rtc }: Phone): string | undefined {
  // The track is matched by identity with what the connection sends as video. One that has ended
  // or is disabled gives undefined, so a camera can be open and still count as not sent.
  const track = rtc.tracks.find((one) => one === rtc.connection.sending.get("video"));
  return track?.isLive && track.enabled ? track.device : undefined;
}

/**
 * The first settle brings the question across, since respondVideoUpgrade does nothing while
 * peerAsksVideo is false. The second lets the answer, and the offer that an agreement sets off,
 * run through.
 */
async function askForVideo(asker: Phone, asked: Phone, agrees: boolean): Promise<void> {
  engineOf(asker).live?.upgrade.requestVideoUpgrade();
  await asker.clock.settle();
  engineOf(asked).live?.upgrade.respondVideoUpgrade(agrees);
  await asker.clock.settle();
}

test.each([
  ["refused", "refused"],
  ["missing", "failed"],
] as const)(
  "a video call goes on with a camera that is %s: the peer is told, and is seen",
  async (how, cameraTrouble) => {
    const { a, b } = await friends();
    a.rtc.devices.camera = how;
    await ring(a, b, true);
    await pickUp(b);
    expect(callOf(a)).toMatchObject({
      phase: "active",
      cameraOn: false,
      cameraTrouble,
      remoteVideoTrack: expect.anything(),
    });
    expect([callOf(b).peerCamOn, a.rtc.connection.sending.has("video")]).toEqual([false, true]);

    a.rtc.devices.camera = "works";
    await engineOf(a).toggleVideo();
    await a.clock.settle();
    expect([sent(a), callOf(b).peerCamOn, callOf(a).cameraTrouble]).toEqual(["camera", true, undefined]);
  },
);

test("muting silences the microphone, and a camera that is off stays off when it is flipped", async () => {
  const { a, b } = await inCall({ video: true });
  engineOf(a).live?.devices.toggleMute();
  await engineOf(a).toggleVideo();
  await engineOf(a).live?.devices.switchCamera();
  await a.clock.settle();
  expect([a.rtc.connection.sending.get("audio")?.enabled, sent(a), callOf(b).peerCamOn]).toEqual([
    false,
    undefined,
    false,
  ]);
  await engineOf(a).toggleVideo();
  expect([sent(a), callOf(a).frontCamera, a.rtc.open]).toEqual(["camera", false, ["microphone", "camera"]]);
});

test("cameras open only once both want video, and a refusal can't be overridden", async () => {
  const { a, b } = await inCall();
  await askForVideo(a, b, false);
  // Having refused, b holds no agreement, and the call has no video, so #useAgreement turns the
  // forged offer away. The forged "vok" below fails too: b has no question of its own open.
  await forge(a, b, {
    kind: "reoffer",
    sdp: { sdp: JSON.stringify({ search: 0, lanes: ["audio", "video"] }) },
  });
  await forge(a, b, { kind: "vok" });
  expect([a.rtc.open, b.rtc.open, callOf(a).videoAsked]).toEqual([["microphone"], ["microphone"], false]);

  await askForVideo(a, b, true);
  for (const side of [a, b]) {
    expect(callOf(side)).toMatchObject({ video: true, cameraOn: true, remoteVideoTrack: expect.anything() });
    expect(sent(side)).toBe("camera");
  }
});

test.each(["asks for", "agrees to"])(
  "whoever %s video without a camera sees the other, and says that it is off",
  async (role) => {
    const { a, b } = await inCall();
    b.rtc.devices.camera = "missing";
    await (role === "asks for" ? askForVideo(b, a, true) : askForVideo(a, b, true));
    expect([a.rtc.connection.signalling, callOf(a).peerCamOn, sent(a)]).toEqual(["stable", false, "camera"]);
    expect(callOf(b)).toMatchObject({
      video: true,
      cameraOn: false,
      cameraTrouble: "failed",
      remoteVideoTrack: expect.anything(),
    });
  },
);

test("an agreement to video that is held back for over a minute opens neither camera until its user does", async () => {
  const { a, b } = await inCall();
  engineOf(a).live?.upgrade.requestVideoUpgrade();
  await a.clock.settle();
  const release = a.relay.test.hold(a.app.relayAccountId ?? "");
  engineOf(b).live?.upgrade.respondVideoUpgrade(true);
  // A wish for video lasts 60 seconds. After 61, both the question from a and the agreement from b
  // are too old, so the call turns to video without trying a camera.
  await a.clock.skip(seconds(61));
  await release();
  await a.clock.settle();
  for (const side of [a, b]) {
    expect(side.rtc.open).toEqual(["microphone"]);
    expect(callOf(side)).toMatchObject({
      video: true,
      cameraOn: false,
      peerCamOn: false,
      cameraTrouble: undefined,
    });
  }
  await engineOf(a).toggleVideo();
  expect(sent(a)).toBe("camera");
});

test("a camera that is turned off while the browser still asks opens dark", async () => {
  const { a, b } = await inCall();
  const allow = b.rtc.ask();
  await askForVideo(a, b, true);
  // Not awaited, because the camera it turns off is still waiting for the allow() that follows.
  void engineOf(b).toggleVideo();
  allow();
  await a.clock.settle();
  expect([sent(b), callOf(a).peerCamOn]).toEqual([undefined, false]);
});

test("a camera or a screen that is allowed after the call has ended is closed at once", async () => {
  const { a, b } = await inCall();
  const allow = a.rtc.ask();
  await askForVideo(b, a, true);
  const shared = engineOf(a).live?.screen.startScreenShare();
  await engineOf(b).hangUp();
  await a.clock.settle();
  allow();
  await a.clock.settle();
  // Microphone, camera and screen make the 3 tracks: the late two were captured after all, yet
  // none stays open. A share gives no text once the call is over.
  expect([await shared, a.rtc.tracks.length, a.rtc.open]).toEqual([undefined, 3, []]);
});

test("what is asked and shown while the relay is away for over a minute reaches the other side", async () => {
  const { a, b } = await inCall();
  const away = async (what: () => unknown) => {
    // The action isn't awaited, as it may have to wait for the cut line. The 60 seconds after
    // mending leave time for lost words to be said again.
    a.wire.cut();
    void what();
    await a.clock.skip(seconds(70));
    a.wire.mend();
    await a.clock.skip(seconds(60));
  };
  await away(() => {
    engineOf(a).live?.upgrade.requestVideoUpgrade();
    a.app.calls.recorder.requestRecording();
  });
  expect(callOf(b)).toMatchObject({ phase: "active", peerAsksVideo: true, peerAsksRecording: true });
  // The offer that follows is lost too.
  await away(() => b.clock.settle().then(() => engineOf(a).live?.screen.startScreenShare()));
  expect([callOf(b).peerSharingScreen, callOf(b).remoteVideoTrack]).toEqual([true, expect.anything()]);
  await away(() => engineOf(a).live?.screen.stopScreenShare());
  expect([callOf(b).peerSharingScreen, ...phasesOf(a, b)]).toEqual([false, "active", "active"]);

  engineOf(b).live?.upgrade.respondVideoUpgrade(true);
  await a.clock.settle();
  // The question from a was put before three absences of 70 + 60 seconds. At about 390 seconds it
  // is far older than the minute a wish lasts, so the camera stays shut until toggleVideo.
  expect(callOf(b).peerCamOn).toBe(false);
  await away(() => engineOf(a).toggleVideo());
  expect(callOf(b).peerCamOn).toBe(true);
});

test("offers that cross are both answered in the end", async () => {
  const { a, b } = await inCall();
  engineOf(b).live?.upgrade.requestVideoUpgrade();
  await a.clock.settle();
  engineOf(a).live?.upgrade.respondVideoUpgrade(true);
  // Nothing settles between the agreement and the share. So b offers video on hearing the
  // agreement while a offers its screen, and the two offers cross.
  await engineOf(a).live?.screen.startScreenShare();
  await a.clock.skip(seconds(1));
  expect([a, b].map(({ rtc }) => rtc.connection.signalling)).toEqual(["stable", "stable"]);
  expect([sent(a), sent(b), callOf(a).video, callOf(b).peerSharingScreen]).toEqual([
    "screen",
    "camera",
    true,
    true,
  ]);
  await engineOf(a).live?.screen.stopScreenShare();
  expect(sent(a)).toBe("camera");
});

test("a screen is shared, stopped in the browser, shared again, and once more in the next call", async () => {
  const { a, b } = await inCall();
  const share = async () => {
    expect(await engineOf(a).live?.screen.startScreenShare()).toBeUndefined();
    await a.clock.skip(seconds(1));
    expect([sent(a), callOf(a).screenLive, callOf(b).peerSharingScreen]).toEqual(["screen", true, true]);
  };
  await share();
  a.rtc.tracks.at(-1)?.end();
  await a.clock.settle();
  expect([callOf(a).sharingScreen, callOf(b).peerSharingScreen]).toEqual([false, false]);
  await share();
  // The second share finds the video lane already there and needs no new offer, so b logs
  // "screen_in" once for two shares.
  expect(b.log.filter((line) => line.includes("screen_in"))).toHaveLength(1);

  await engineOf(a).hangUp();
  expect(a.rtc.open).toEqual([]);
  await ring(a, b);
  expect(await engineOf(a).live?.screen.startScreenShare()).toBe(
    "Screen share works once the call is connected.",
  );
  await pickUp(b);
  await share();
});

test("a share that is refused, fails or never gives a picture says so, and the camera goes on", async () => {
  const { a, b } = await inCall({ video: true });
  a.rtc.devices.screen = "refused";
  expect(await engineOf(a).live?.screen.startScreenShare()).toBe("Screen share was not allowed.");
  a.rtc.devices.screen = "missing";
  expect(await engineOf(a).live?.screen.startScreenShare()).toBe("Could not start screen share.");

  a.rtc.devices.screen = "works";
  a.rtc.connection.encodes = false;
  await engineOf(a).live?.screen.startScreenShare();
  // The watch counts one tick a second and gives up at 30. After 29 the share still looks on to
  // its user, while b, never sent a "screen_on", sees none.
  await a.clock.skip(seconds(29));
  expect([callOf(a).sharingScreen, callOf(b).peerSharingScreen]).toEqual([true, false]);
  await a.clock.skip(seconds(1));
  expect(callOf(a).screenNote).toBe("Sharing didn't start — try Share again");
  expect([sent(a), a.rtc.open, ...phasesOf(a, b)]).toEqual([
    "camera",
    ["microphone", "camera"],
    "active",
    "active",
  ]);
});
