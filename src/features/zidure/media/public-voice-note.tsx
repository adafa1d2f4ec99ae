import { useMemo } from "react";
import { SealedAudioRow } from "#features/media/audio-row/sealed-audio-row.tsx";
import { memorySource } from "#features/media/playing/sources.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { useTheme } from "#ui/theme/themed.tsx";

interface PublicVoiceNoteProps {
  echo: string;
  media: string;
}

/** The voice note of a public post. It plays from memory, so no file is named after what the service sent. */
export function PublicVoiceNote({ echo, media }: PublicVoiceNoteProps) {
  const { files } = useAppState().zidure;
  const { green } = useTheme().tokens;
  const load = () => files.publicAudioBytes(echo, media);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source would stop the player
  const source = useMemo(() => memorySource(load, "audio/mp4"), [files, echo, media]);
  return (
    <div data-testid={`public-voice-${media}`}>
      <SealedAudioRow
        title="Voice note"
        subtitle=""
        icon="graphicEq"
        accent={green}
        kind="voice"
        source={source}
        lengthKey={`public:${echo}/${media}`}
        loadBytes={load}
      />
    </div>
  );
}
