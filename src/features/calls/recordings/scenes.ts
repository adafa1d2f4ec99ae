import type { AppState } from "#core/hall.ts";
import type { CallSession } from "../engine/call-session.ts";
import type { Scene } from "./filming.ts";

const mostTries = 7;
const trackPause = 1500;

/** Both cameras of a call between two. Shared screens aren't recorded. */
export function sceneOfTwo({ clock }: AppState, call: CallSession): Scene {
  const remote = () => (call.peerCamOn && !call.peerSharingScreen ? call.remoteVideoTrack : undefined);
  const local = () => (call.cameraOn && !call.sharingScreen ? call.localVideoTrack : undefined);
  return {
    get isOn() {
      return call.video && call.phase === "active";
    },
    open: (tape, path) => tape.film(path, { like: remote() }),
    async openInstead(tape, path, over) {
      // The other side's camera may take a while to come.
      for (let tries = mostTries; !call.remoteVideoTrack && tries > 1; tries--)
        await clock.sleep(trackPause, over);
      if (!call.remoteVideoTrack) throw new Error("no_remote_track");
      return tape.filmTrack(path, call.remoteVideoTrack);
    },
    shoot: (film) => film.addCall({ remote: remote(), local: local(), mirrorLocal: call.frontCamera }),
  };
}

/** The stage of a group's call as its screen shows it, in the size that it has at first. */
export function sceneOfStage({ calls: { group, groupSurface } }: AppState): Scene {
  let size: { width: number; height: number } | undefined;
  const someoneIsSeen = () => {
    const { cameraOn, legs } = group.current ?? {};
    return cameraOn || [...(legs?.keys() ?? [])].some((member) => group.peerVideoOn(member));
  };
  return {
    get isOn() {
      return groupSurface.pictureOfStage !== undefined && someoneIsSeen();
    },
    open(tape, path) {
      const frame = groupSurface.pictureOfStage?.();
      if (!frame) throw new Error("the stage isn't shown");
      size = { width: frame.width, height: frame.height };
      return tape.film(path, size);
    },
    async shoot(film) {
      const frame = groupSurface.pictureOfStage?.(size);
      // The call may be over before the frame is written.
      const isSeen = frame !== undefined && someoneIsSeen();
      if (frame) await film.addFrame(frame);
      return isSeen;
    },
  };
}
