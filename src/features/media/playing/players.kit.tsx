/*
 * Shows audio rows and player pages with media made on the spot, so that they can be tried without
 * a chat. AudioRows draws its rows over generated tones, while Players opens a page for each
 * button and hands its answer back to Openers. The videos come from filmed, which records a canvas
 * into a scratch file. players.test.ts finds things here by row order, length and button text, so
 * changes to these must be made there too.
 */
import { useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { wav } from "#test/wav.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import kit from "#ui/kit/kit.module.css";
import { Openers } from "#ui/kit/openers.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { SealedAudioRow } from "../audio-row/sealed-audio-row.tsx";
import { ViewerPage } from "../viewer/viewer-page.tsx";
import { AudioStory } from "./audio-story.tsx";
import { EchoClipScreen } from "./echo-clip-screen.tsx";
import { LearnPlayerScreen } from "./learn-player-screen.tsx";
import { memorySource } from "./sources.ts";

/**
 * The sound is made each time a player opens the source, not when the row is drawn.
 */
const tone = (seconds: number) => memorySource(async () => wav(seconds), "audio/wav");

export function AudioRows() {
  const { colors } = useTheme();
  const actions = (
    <>
      <IconButton icon="share" label="Share" />
      <IconButton icon="deleteOutline" label="Delete" />
    </>
  );
  const full = { fullLayout: true, actions, footnote: <Text>1.2 MB</Text> } as const;
  const compact = { icon: "mic", accent: colors.brandDeep } as const;
  // Before anything plays, 75 seconds show as 1:15, and the compact rows, which are given no
  // length, show a dash. The last source gives nothing, so its player ends up "missing".
  return (
    <div className={kit.columns}>
      <SealedAudioRow
        {...full}
        title="Call with Bea"
        sideLabel="Yesterday"
        kind="call"
        source={tone(75)}
        knownLength={75}
      />
      <SealedAudioRow {...full} title="Voice note" actionsBelow source={tone(40)} lengthKey="forty" />
      <SealedAudioRow {...compact} title="Good morning" subtitle="Public voice note" source={tone(2)} />
      <SealedAudioRow
        {...compact}
        title="Lost"
        subtitle="Its file is missing"
        source={{ open: async () => undefined }}
      />
    </div>
  );
}

export function Players() {
  const app = useAppState();
  const { pages } = app;
  // Every press records anew, so the page opens about a second later. encodeURI escapes spaces in
  // the path but keeps its slashes.
  const clip = async () => ({ url: `file://${encodeURI(await filmed(app))}`, poster: "" });
  return (
    <Openers
      of={{
        "A clip": async () =>
          pages.open(EchoClipScreen, { clip: await clip(), postBar: <Text>12 likes</Text> }).answer,
        "A lesson": async () =>
          pages.open(LearnPlayerScreen, { file: await filmed(app), title: "First steps" }).answer,
        "A lesson that is damaged": () =>
          pages.open(LearnPlayerScreen, { file: "nowhere", title: "First steps" }).answer,
        "A Flash of sound": () => pages.open(Story, {}).answer,
      }}
    />
  );
}

function Story({ close }: PageProps<string>) {
  // A part from 0 to 1: 1 second of 2 gives 0.5, shown as 50%.
  const [done, setDone] = useState(0);
  return (
    <ViewerPage label="Audio Vazad" footer={<Text verbatim>{`${Math.round(done * 100)}%`}</Text>}>
      <AudioStory
        source={tone(2)}
        onDone={() => close("heard")}
        onTick={(at, total) => setDone(at / total)}
      />
    </ViewerPage>
  );
}

/** Records a second of changing colours, and gives the file's path. */
async function filmed({ clock, program, storage }: AppState): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 320, height: 180 });
  const pen = canvas.getContext("2d") as CanvasRenderingContext2D;
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: "video/mp4" });
  // Listens before recording starts. Without a time slice the recorder gives its data in one piece
  // after stop(), so a single event holds the whole clip.
  const recorded = new Promise<BlobEvent>((resolve) => recorder.addEventListener("dataavailable", resolve));
  recorder.start();
  // From 160 to 217 in steps of 3 makes 20 colours, and 50 ms for each makes the second. Without
  // the waits the stream would have no time to capture them.
  for (let hue = 160; hue < 220; hue += 3) {
    pen.fillStyle = `hsl(${hue} 50% 45%)`;
    pen.fillRect(0, 0, canvas.width, canvas.height);
    await clock.sleep(50);
  }
  recorder.stop();
  await storage.init({ sweep: false });
  const path = await storage.newScratchFile("clip.mp4");
  // The path is given out only after this, so that a player finds the file written.
  await program.platform.files.write(path, new Uint8Array(await (await recorded).data.arrayBuffer()));
  return path;
}
