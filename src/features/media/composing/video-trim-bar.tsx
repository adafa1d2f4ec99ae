import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import type { VideoRange } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useRead } from "#ui/use-read.ts";
import { fmtDur } from "../recording-time.ts";
import { type Handles, moved, VideoTrim } from "./video-trim.ts";
import styles from "./video-trim-bar.module.css";

const handleWidth = 18;
const frameCount = 10;
const labels = { start: "Start of the video", end: "End of the video" };
/** How far a key moves a handle, as a fraction of the video. */
const steps = new Map(Object.entries({ ArrowLeft: -0.02, ArrowRight: 0.02, Home: -1, End: 1 }));

interface VideoTrimBarProps {
  /** One that this window's players can load. */
  address: string;
  durationMs: number;
  /** What is kept at first. All of it unless this is given. */
  initial?: VideoRange | undefined;
  onChanged: (startMs: number, endMs: number) => void;
  /** Where the handle that was moved stands, for the preview. */
  onSeek: (positionMs: number) => void;
}

/** A strip of frames with two handles, between which lies what is kept of a video. */
export function VideoTrimBar({ address, durationMs, initial, onChanged, onSeek }: VideoTrimBarProps) {
  const lang = useLang();
  const frames = useFrames(address);
  const [handles, setHandles] = useState<Handles>({
    start: (initial?.startMs ?? 0) / durationMs,
    end: (initial?.endMs ?? durationMs) / durationMs,
  });
  const bar = useRef<HTMLDivElement>(null);
  /** Where the pointer went down, and where its handle stood then. */
  const grip = useRef({ x: 0, at: 0 });
  const msAt = (fraction: number) => Math.round(fraction * durationMs);

  function move(handle: keyof Handles, to: number): void {
    const next = moved(handles, handle, to, durationMs);
    setHandles(next);
    onSeek(msAt(next[handle]));
    onChanged(msAt(next.start), msAt(next.end));
  }

  function take(handle: keyof Handles, { clientX, currentTarget, pointerId }: PointerEvent): void {
    grip.current = { x: clientX, at: handles[handle] };
    currentTarget.setPointerCapture(pointerId);
  }

  function drag(handle: keyof Handles, { clientX, currentTarget, pointerId }: PointerEvent): void {
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    const track = Math.max(1, (bar.current?.clientWidth ?? 0) - handleWidth);
    move(handle, grip.current.at + (clientX - grip.current.x) / track);
  }

  function press(handle: keyof Handles, key: KeyboardEvent): void {
    const step = steps.get(key.key);
    if (step === undefined) return;
    key.preventDefault();
    move(handle, handles[handle] + step);
  }

  const places = { "--start": handles.start, "--end": handles.end } as CSSProperties;
  return (
    <div ref={bar} className={styles.bar} style={places} dir="ltr" data-testid="video-trim-bar">
      <div className={styles.strip}>
        {frames.map((frame, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the frames come all at once, and stay in their order
          <span key={at}>
            <BytesPicture bytes={frame} />
          </span>
        ))}
      </div>
      <div className={styles.kept} />
      {(["start", "end"] as const).map((handle) => (
        <div
          key={handle}
          className={styles[handle]}
          role="slider"
          tabIndex={0}
          aria-label={lang.tx(labels[handle])}
          aria-valuemin={0}
          aria-valuemax={durationMs}
          aria-valuenow={msAt(handles[handle])}
          aria-valuetext={fmtDur(Math.round(msAt(handles[handle]) / 1000))}
          onPointerDown={(pointer) => take(handle, pointer)}
          onPointerMove={(pointer) => drag(handle, pointer)}
          onKeyDown={(key) => press(handle, key)}
        >
          <Icon name="dragIndicator" size={16} />
        </div>
      ))}
    </div>
  );
}

function useFrames(address: string): Picture[] {
  const { platform } = useAppState().program;
  const { value: frames = [] } = useRead(
    async (unwanted) => {
      const all = await VideoTrim.frames(platform, address, frameCount, unwanted);
      return all.map((frame) => admitPicture(frame, "poster")).filter((frame) => frame !== undefined);
    },
    [platform, address],
  );
  return frames;
}
