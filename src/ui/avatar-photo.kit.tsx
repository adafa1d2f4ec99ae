/*
 * Draws a picture, seals it into the storage once whole and once without its beginning, and shows
 * both through `AvatarPhoto`. The sealing runs in an effect, and its paths reach the view through
 * state, so nothing is shown before both files are written.
 */
import { useEffect, useState } from "react";
import type { AppState } from "../app/app-state.ts";
import { useAppState } from "./app-scope.tsx";
import { AvatarPhoto } from "./avatar-photo.tsx";
import { Icon } from "./icon.tsx";
import styles from "./kit/kit.module.css";

const fits = ["cover", "contain", "fill"] as const;

export function AvatarPhotos() {
  const app = useAppState();
  const [paths, setPaths] = useState<{ good: string; damaged: string }>();
  useEffect(() => {
    sealPictures(app).then(setPaths);
  }, [app]);
  if (!paths) return null;
  const placeholder = <Icon name="person" size={48} />;
  return (
    <ul className={styles.tiles}>
      {fits.map((fit) => (
        <li key={fit} style={{ height: 120 }}>
          <AvatarPhoto path={paths.good} fit={fit} placeholder={placeholder} />
        </li>
      ))}
      <li>
        <AvatarPhoto path={paths.damaged} placeholder={placeholder} />
      </li>
    </ul>
  );
}

/** As avatars lie on disk. */
async function sealPictures({ storage }: AppState) {
  // Wider than it is high, so that the fits can differ in how they crop, shrink or stretch it.
  const canvas = new OffscreenCanvas(240, 160);
  const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  const sky = pen.createLinearGradient(0, 0, 240, 160);
  sky.addColorStop(0, "#2a9d8f");
  sky.addColorStop(1, "#e9c46a");
  pen.fillStyle = sky;
  pen.fillRect(0, 0, 240, 160);
  pen.fillStyle = "white";
  // An angle of 7 is more than a full turn, about 6.28, so the circle closes.
  pen.arc(120, 80, 48, 0, 7);
  pen.fill();
  const picture = await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer();
  await storage.init();
  const seal = async (name: string, bytes: Uint8Array) => {
    const { key, path } = await storage.sealAndWrite("profile", name, bytes);
    // The key is kept under the file's name before the path is given out, as the view gets nothing
    // but the path.
    storage.avatarKeys.set(name, key);
    return path;
  };
  // The second one lacks its first 100 bytes, with them the marker every JPEG starts with: it is
  // sealed like the other but is no whole picture.
  return {
    good: await seal("good.jpg.enc", new Uint8Array(picture)),
    damaged: await seal("damaged.jpg.enc", new Uint8Array(picture, 100)),
  };
}
