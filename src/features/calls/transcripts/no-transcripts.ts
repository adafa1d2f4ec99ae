/** Below the settings of transcripts, which no computer's own speech engine makes yet. */
export const noTranscripts = "Calls aren’t transcribed on this computer.";
