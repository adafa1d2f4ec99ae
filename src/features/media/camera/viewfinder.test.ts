/*
 * Tests the `Viewfinder` and the `Review` with scripted cameras and a clock that the test moves.
 * The script keeps the open cameras in `lit` and the callbacks it was given, so a test can unplug
 * a camera or let a film grow at a chosen moment. As no conversion or cut succeeds here, the tests
 * also show what the user is left with after a failure.
 */
import { expect, test, vi } from "vitest";
import type { CameraFacts, Cameras, FilmFormat, OpenCamera } from "#platform/platform.ts";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { jpegHeader } from "#test/pictures.ts";
import { Review, videoFile } from "./review.ts";
import { Viewfinder } from "./viewfinder.ts";

/** Cameras on a machine without a browser, where every crop, trim and conversion fails. */
class ScriptedCameras implements Cameras {
  all: CameraFacts[] = [
    { id: "face", direction: "front" },
    { id: "world", direction: "back" },
  ];
  /**
   * A camera is in here from its opening until its `close`, so an empty set means that no light is
   * on.
   */
  readonly lit = new Set<OpenCamera>();
  /** What happens while the browser asks the user. */
  whileAsking = () => {};
  filming: FilmFormat | undefined;
  unplug = () => {};

  async list() {
    return this.all;
  }

  async open({ id }: CameraFacts, _: unknown, onLost: () => void) {
    // Runs before the camera exists, so a test can close the screen while the opening is still
    // under way.
    this.whileAsking();
    const camera: OpenCamera = {
      id,
      preview: {},
      zoomRange: { min: 1, max: 1.5 },
      hasTorch: false,
      facesUser: true,
      setZoom: async () => {},
      setTorch: async () => {},
      takePhoto: async () => ({ bytes: jpegHeader(1280, 720), width: 1280, height: 720 }),
      record: async (how) => {
        this.filming = how;
        return { isSilent: false, stop: async () => new Blob(["film"], { type: "video/webm" }) };
      },
      close: () => void this.lit.delete(camera),
    };
    this.lit.add(camera);
    // Replaced at each opening, so `unplug` strikes the camera opened last.
    this.unplug = onLost;
    return camera;
  }
}

async function atCamera() {
  const cameras = new ScriptedCameras();
  const [phone] = await phones(1, { parts: { cameras } });
  const finder = new Viewfinder(phone.app, { faceCard: false });
  return { cameras, finder, phone, lit: () => [...cameras.lit].map(({ id }) => id) };
}
type Scene = Awaited<ReturnType<typeof atCamera>>;

// The time limit is 91,933 ms, the size cap at 4,000,000 bit/s, of which 400 have passed by then.
// For the size, a first piece of 30,000,000 bytes is enough: another like it would exceed 95% of
// the limit.
test.each<[string, (scene: Scene) => unknown]>([
  ["a hidden window", ({ finder }) => finder.setShown(false)],
  ["its time", ({ phone }) => phone.clock.skip(91_933 - 400)],
  ["its size", ({ cameras }) => cameras.filming?.onGrown(30_000_000)],
  ["an unplugged camera", ({ cameras }) => cameras.unplug()],
  [
    "a user who has set the clock back",
    ({ finder, phone }) => {
      // The length is taken from the steady clock, so it is still 400 ms and not less than
      // nothing.
      phone.clockLead = -minutes(10);
      return finder.stopVideo();
    },
  ],
])("a recording that is ended by %s is kept, and the light goes out", async (_, end) => {
  const scene = await atCamera();
  const { finder, lit, phone } = scene;
  await finder.setShown(true);
  await finder.startVideo();
  await phone.clock.skip(400);
  await end(scene);
  // Some of these endings only set the stop going and return nothing to wait for.
  const review = await vi.waitUntil(() => finder.state.review);
  expect([review.file.type, lit()]).toEqual(["video/webm", []]);
});

test("a slip on the video button leaves the preview, and switching leaves one camera on", async () => {
  const { finder, lit, phone } = await atCamera();
  await finder.setShown(true);
  await finder.startVideo();
  // One millisecond less than the shortest recording that is kept.
  await phone.clock.skip(399);
  await finder.stopVideo();
  finder.pinch(9);
  // The pinch asks for 9 and gets the camera's greatest zoom, 1.5. The back camera is on again, as
  // the preview reopens after the dropped recording.
  expect([finder.state.review, finder.state.zoom, lit()]).toEqual([undefined, 1.5, ["world"]]);
  await finder.flip();
  expect([finder.state.zoom, lit()]).toEqual([1, ["face"]]);
});

test("a camera that is allowed only after its screen has closed doesn't stay on", async () => {
  const { cameras, finder, lit } = await atCamera();
  cameras.whileAsking = () => finder.dispose();
  await finder.setShown(true);
  expect(lit()).toEqual([]);
});

test("a machine without a camera says so", async () => {
  const { cameras, finder } = await atCamera();
  cameras.all = [];
  await finder.setShown(true);
  expect(finder.state.error).toBe("No camera available");
});

test("what couldn't be cut away leaves only with a second Send", async () => {
  const { finder, phone } = await atCamera();
  await finder.setShown(true);
  // The view is taller than the picture, so a crop is needed, and it fails. The view of 640 × 360
  // further down has the picture's own shape, so there the first Send succeeds.
  await finder.takePhoto({ width: 400, height: 800 });
  const photo = finder.state.review;
  expect([await photo?.send(false), await photo?.send(true)]).toMatchObject([undefined, { viewOnce: true }]);
  // While there is a review, `takePhoto` does nothing.
  await finder.beginAnew();
  await finder.takePhoto({ width: 640, height: 360 });
  expect(await finder.state.review?.send(false)).toMatchObject({ isVideo: false });

  const video = Review.ofVideo(phone.program.platform, videoFile(new Blob(["film"])));
  const from = (startMs: number) => ({ durationMs: 5000, startMs, endMs: 5000 });
  const first = from(251);
  const second = from(900);
  const sent = [];
  // A start of 250 ms is within the slack and needs no cut, 251 does. `second` is tried although
  // `first` has failed, and only the same object again gives the whole film.
  for (const trim of [from(250), first, second, second]) sent.push((await video.send(false, trim))?.file);
  expect(sent).toEqual([video.file, undefined, undefined, video.file]);
});
