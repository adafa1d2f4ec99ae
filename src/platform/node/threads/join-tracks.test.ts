/*
 * Builds small MP4 files with made-up packets, joins them in a job thread and reads the result
 * back. `trackOf` makes a file with one track, of sound or of film, and the test gives the two
 * tracks different starts to see that neither is shifted. Packets are copied without being
 * decoded, so their content needn't be real sound or pictures.
 */
import {
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  MP4,
  Mp4OutputFormat,
  Output,
} from "mediabunny";
import { expect, onTestFinished, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { NodeFiles } from "../files/files.ts";
import { JobThreads } from "./jobs.ts";

/** A track of packets that hold nothing, one for each of these times in seconds. */
async function trackOf(kind: "sound" | "film", times: readonly number[], step: number): Promise<Uint8Array> {
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: false }), target });
  // All are marked as key packets, so none depends on another, and `step` is the length of each in
  // seconds.
  const packets = times.map((time) => new EncodedPacket(new Uint8Array(50).fill(9), "key", time, step));
  if (kind === "sound") {
    const source = new EncodedAudioPacketSource("opus");
    output.addAudioTrack(source);
    // Tracks have to be added before the output starts, and packets after it.
    await output.start();
    const decoderConfig = { codec: "opus", sampleRate: 48_000, numberOfChannels: 1 };
    for (const packet of packets) await source.add(packet, { decoderConfig });
  } else {
    const source = new EncodedVideoPacketSource("vp9");
    output.addVideoTrack(source);
    await output.start();
    const decoderConfig = { codec: "vp09.00.10.08", codedWidth: 64, codedHeight: 64 };
    for (const packet of packets) await source.add(packet, { decoderConfig });
  }
  // The buffer of the target is filled in by this step, so it can't be read earlier.
  await output.finalize();
  return new Uint8Array(target.buffer as ArrayBuffer);
}

test("pictures that begin later are joined to the sound at their own time, and a file without a track is refused", async () => {
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const jobs = new JobThreads(files.root, console.error);
  onTestFinished(() => jobs.stop());
  const at = (name: string) => `${files.support}/${name}`;
  // 500 packets of 0.02 seconds make 10 seconds of sound, which is the duration expected of the
  // joined file.
  const sounds = Array.from({ length: 500 }, (_, index) => index * 0.02);
  await files.write(at("sound"), await trackOf("sound", sounds, 0.02));
  // The film begins 4.2 seconds in. Were its times counted from its own first packet, they would
  // come out as 0, 0.2 and 0.4.
  await files.write(at("film"), await trackOf("film", [4.2, 4.4, 4.6], 0.2));
  await jobs.joinTracks({ pictures: at("film"), sound: at("sound"), joined: at("joined") });
  const input = new Input({ formats: [MP4], source: new BufferSource(await files.read(at("joined"))) });
  const timesOf = async (track: Awaited<ReturnType<Input["getPrimaryVideoTrack"]>> | null) => {
    const times: number[] = [];
    if (track)
      for await (const { timestamp } of new EncodedPacketSink(track).packets()) times.push(timestamp);
    // MP4 keeps times as whole ticks, so they may come back slightly off and are rounded to
    // hundredths.
    return times.map((time) => Math.round(time * 100) / 100);
  };
  expect(await timesOf(await input.getPrimaryVideoTrack())).toEqual([4.2, 4.4, 4.6]);
  const heard = new EncodedPacketSink((await input.getPrimaryAudioTrack()) as never);
  // The sound must still begin at 0, and not wait for the first picture.
  expect((await heard.getFirstPacket())?.timestamp).toBe(0);
  expect(await input.computeDuration()).toBeCloseTo(10);

  // The sound file stands in for the pictures and has no video track, so the job has to fail
  // before anything is joined, and leave no target.
  const broken = jobs.joinTracks({ pictures: at("sound"), sound: at("sound"), joined: at("none") });
  await expect(broken).rejects.toMatchObject({ code: "damaged" });
  expect(await files.stat(at("none"))).toBeUndefined();
});
