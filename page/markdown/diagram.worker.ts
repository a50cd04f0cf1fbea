import mermaid from "mermaid";
import type { DiagramAnswer, DiagramRequest } from "./diagram-worker-messages";

// Apart from the window, which a large diagram would hold up.
addEventListener("message", async ({ data }: MessageEvent<DiagramRequest>) => {
  const { id, source, configuration } = data;
  const answer: DiagramAnswer = { id };
  try {
    mermaid.initialize(configuration);
    answer.svg = (await mermaid.render(id, source)).svg;
  } catch (failure) {
    answer.error = failure instanceof Error ? failure.message : String(failure);
  }
  postMessage(answer);
});
