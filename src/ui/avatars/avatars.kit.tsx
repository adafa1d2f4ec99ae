/*
 * Shows avatars, names with their signs, voice waves and a QR code side by side. The avatars get
 * their signs and paths directly as props, so no contact has to exist for them. The pictures come
 * from `useSealedPictures`; nothing here waits for them, so the avatars are first drawn without
 * one.
 */
import { useEffect, useState } from "react";
import { useAppState } from "../app-scope.tsx";
import { VelmuraQr } from "../elements/codes/velmura-qr.tsx";
import styles from "../kit/kit.module.css";
import { useSealedPictures } from "../kit/sealed-pictures.tsx";
import { Text } from "../text/text.tsx";
import { HandleGlyph, HandleName } from "./handle-name.tsx";
import { InitialsAvatar } from "./initials-avatar.tsx";
import { ScallopFrame } from "./scallop.tsx";
import { VoiceWaveAvatar } from "./voice-wave-avatar.tsx";

export function Avatars() {
  const { good, damaged } = useSealedPictures();
  return (
    <div className={styles.row}>
      <InitialsAvatar size={120} avatarPath={good} online />
      <InitialsAvatar size={72} online />
      <InitialsAvatar size={46} group />
      <InitialsAvatar size={46} focus />
      <InitialsAvatar size={46} official />
      <InitialsAvatar size={46} avatarPath={damaged} />
      <InitialsAvatar size={20} />
      <ScallopFrame size={72}>
        <Text>Any</Text>
      </ScallopFrame>
    </div>
  );
}

/**
 * The second name is far too long for its one line, which shows how name and star share the room.
 */
export function HandleNames() {
  return (
    <div className={styles.column}>
      <HandleName verified starred size={16} gap={4}>
        <Text verbatim maxLines={1}>
          Ada Lovelace
        </Text>
      </HandleName>
      <HandleName starred size={16} gap={4}>
        <Text verbatim maxLines={1}>
          Adolph Blaine Charles David Earl Frederick Gerald Hubert Irvin John Kenneth Lloyd Martin
        </Text>
      </HandleName>
      <HandleGlyph size={18} />
    </div>
  );
}

export function VoiceWaves() {
  const { clock, program } = useAppState();
  const { good } = useSealedPictures();
  const [level, setLevel] = useState(0);
  useEffect(() => {
    // The level then stays at 0, so that the view holds still and looks the same in each run.
    if (program.build.testing) return;
    // Three parts of the last level and one of a new random one, so it glides instead of jumping:
    // from 0, two draws of 0.8 give 0.2 and then 0.35. It stays below 1, so the fixed 3 beside it
    // is always louder.
    const timer = clock.every(120, () => setLevel((last) => (last * 3 + Math.random()) / 4));
    // Without this the timer would go on setting the level after the view is gone.
    return () => timer.stop();
  }, [clock, program]);
  return (
    <div className={styles.row}>
      {[0, level, 3].map((loudness, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they stay where they are
        <VoiceWaveAvatar key={index} level={loudness}>
          <InitialsAvatar size={34} avatarPath={good} />
        </VoiceWaveAvatar>
      ))}
    </div>
  );
}

export function QrCodes() {
  return <VelmuraQr data="velmura:7f3a9c51d2e84b60a1c7d93e5f208b46" size={168} />;
}
