/*
 * Opens a camera and hands back one object that previews, photographs and films from the same
 * stream. A photo is a frame drawn from a temporary video element, while a film goes through a
 * `MediaRecorder`. `tracks` gathers what `close` has to stop, including microphones that `record`
 * adds later. `closed` is the other shared state: it frees a photo that still waits for a frame,
 * which then fails as aborted.
 */
import {
  type CameraFacts,
  type CameraPreset,
  type FilmFormat,
  type Filming,
  type OpenCamera,
  PlatformError,
  type ScaledPicture,
} from "../../platform.ts";

/** Wishes: the browser takes what the camera has that is nearest. */
const sizes = {
  maximum: { width: 4096, height: 2160 },
  veryHigh: { width: 1920, height: 1080 },
  high: { width: 1280, height: 720 },
} satisfies Record<CameraPreset, MediaTrackConstraints>;

/** How many frames a camera needs to adjust to its torch. */
const framesToAdjust = 12;
/** Below this mean brightness, of 255, "auto" uses the torch. */
const dark = 40;

interface Extras {
  zoom?: { min: number; max: number };
  torch?: boolean;
}

export async function openCamera(
  { id, direction }: CameraFacts,
  preset: CameraPreset,
  onLost: () => void,
): Promise<OpenCamera> {
  // A known id is demanded exactly, so opening fails rather than yield another camera. The
  // direction is only a wish.
  const which = id
    ? { deviceId: { exact: id } }
    : { facingMode: direction === "front" ? "user" : "environment" };
  // Without "none" a browser crops the picture to the wished shape.
  const wanted = { ...which, ...sizes[preset], resizeMode: "none" };
  const preview = await navigator.mediaDevices.getUserMedia({ video: wanted });
  const track = preview.getVideoTracks()[0] as MediaStreamTrack;
  track.addEventListener("ended", onLost);
  const { zoom, torch: hasTorch = false } = (track.getCapabilities?.() ?? {}) as Extras;
  // Webcams count their zoom from 100.
  const unit = Math.max(zoom?.min ?? 1, 1);
  const set = (extra: object) => track.applyConstraints({ advanced: [extra] });
  const tracks = [track];
  let sayClosed = () => {};
  const closed = new Promise<void>((resolve) => {
    sayClosed = resolve;
  });

  // Tells which camera the browser really took, as a wish for a direction may end at another one.
  const { deviceId = id, facingMode } = track.getSettings();
  return {
    id: deviceId,
    preview,
    zoomRange: zoom && zoom.min > 0 ? { min: zoom.min / unit, max: zoom.max / unit } : { min: 1, max: 1 },
    hasTorch,
    facesUser: facingMode !== "environment",
    // Turns the shown zoom back into the camera's own. A range of 100 to 400 has a unit of 100 and
    // is shown as 1 to 4, so 2 is set as 200. A range from 0.5 keeps a unit of 1.
    setZoom: (to) => set({ zoom: to * unit }),
    setTorch: (torch) => set({ torch }),

    async takePhoto(flash) {
      const video = document.createElement("video");
      Object.assign(video, { muted: true, srcObject: preview });
      // A closed camera gives no further frame to wait for.
      const whileOpen = (wait: Promise<unknown>) => Promise.race([wait, closed]);
      let isLit = false;
      try {
        await whileOpen(video.play());
        isLit = hasTorch && (flash === "on" || (flash === "auto" && brightnessOf(video) < dark));
        if (isLit) {
          // `isLit` is already true here, so the torch is also put out if this step or a later one
          // fails.
          await set({ torch: true });
          for (let frame = 0; frame < framesToAdjust; frame++) await whileOpen(nextFrame(video));
        }
        // The waits also end when the camera closes, so their end alone doesn't prove that there
        // is a picture.
        if (track.readyState !== "live") throw new PlatformError("aborted", "the camera is closed");
        return await jpegOf(video);
      } finally {
        video.srcObject = null;
        // Not awaited, so the photo needn't wait for it, and a failure here can't replace the
        // result.
        if (isLit) set({ torch: false }).catch(() => {});
      }
    },

    async record(how) {
      // Without a microphone, or when the user refuses it, the film is silent.
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => undefined);
      const sound = microphone?.getTracks() ?? [];
      // Added before the check below, so that a later `close` stops the microphone too.
      tracks.push(...sound);
      if (track.readyState === "live") return film(new MediaStream([track, ...sound]), how);
      // The camera was closed while the user was asked.
      for (const one of sound) one.stop();
      throw new PlatformError("aborted", "the camera is closed");
    },

    close() {
      for (const one of tracks) one.stop();
      sayClosed();
    },
  };
}

function film(stream: MediaStream, { audioBitRate, onGrown, videoBitRate }: FilmFormat): Filming {
  const mp4 = `video/mp4;codecs=avc1${stream.getAudioTracks().length > 0 ? ",opus" : ""}`;
  // If this MP4 isn't supported, no type is named and the browser picks its own.
  const options = {
    ...(MediaRecorder.isTypeSupported(mp4) && { mimeType: mp4 }),
    videoBitsPerSecond: videoBitRate,
    audioBitsPerSecond: audioBitRate,
    // An MP4 is handed over only at its key frames.
    videoKeyFrameIntervalDuration: 1000,
  };
  const recorder = new MediaRecorder(stream, options);
  const pieces: Blob[] = [];
  let bytes = 0;
  recorder.ondataavailable = ({ data }) => {
    pieces.push(data);
    bytes += data.size;
    onGrown(bytes);
  };
  // Listened for from the start, since the recorder also stops by itself once its tracks have
  // ended. The last piece arrives before this event, so `pieces` is complete by then.
  const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve));
  // Hands over a piece about every 500 ms, which lets `onGrown` follow the size during filming.
  recorder.start(500);
  return {
    isSilent: stream.getAudioTracks().length === 0,
    async stop() {
      recorder.stop();
      await stopped;
      if (bytes === 0) throw new PlatformError("failed", "nothing was recorded");
      // Drops the codecs: "video/mp4;codecs=avc1" becomes "video/mp4".
      return new Blob(pieces, { type: pieces[0]?.type.split(";")[0] ?? "" });
    },
  };
}

function nextFrame(video: HTMLVideoElement): Promise<unknown> {
  return new Promise((resolve) => video.requestVideoFrameCallback(resolve));
}

function drawn(video: HTMLVideoElement, width: number, height: number): OffscreenCanvasRenderingContext2D {
  const context = new OffscreenCanvas(width, height).getContext("2d") as OffscreenCanvasRenderingContext2D;
  context.drawImage(video, 0, 0, width, height);
  return context;
}

/** Green stands for all three colours. */
function brightnessOf(video: HTMLVideoElement): number {
  // Shrinks the frame to 64 pixels. Green is the second of each four bytes, so the mean runs from
  // 0 to 255.
  const { data } = drawn(video, 8, 8).getImageData(0, 0, 8, 8);
  return data.reduce((sum, value, at) => (at % 4 === 1 ? sum + value : sum), 0) / 64;
}

async function jpegOf(video: HTMLVideoElement): Promise<ScaledPicture> {
  const { videoWidth: width, videoHeight: height } = video;
  const jpeg = await drawn(video, width, height).canvas.convertToBlob({ type: "image/jpeg", quality: 1 });
  return { bytes: new Uint8Array(await jpeg.arrayBuffer()), width, height };
}
