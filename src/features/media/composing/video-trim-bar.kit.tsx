/*
 * Mounts the trim bar on a sample clip and writes what its two callbacks report into one line of
 * text for a test to read.
 */
import { useState } from "react";
import clip from "#test/samples/clip.mp4?url";
import { Text } from "#ui/text/text.tsx";
import { VideoTrimBar } from "./video-trim-bar.tsx";

export function Trimming() {
  // Preset to the whole clip, since the bar reports only once a handle moves.
  const [range, setRange] = useState("0 – 4000");
  const [position, setPosition] = useState(0);
  return (
    <div style={{ maxWidth: 420, padding: 16, borderRadius: 14, background: "black", color: "white" }}>
      <VideoTrimBar
        address={clip}
        durationMs={4000}
        onChanged={(startMs, endMs) => setRange(`${startMs} – ${endMs}`)}
        onSeek={setPosition}
      />
      <Text as="p" verbatim data-testid="trim-range">{`${range} ms, showing ${position}`}</Text>
    </div>
  );
}
