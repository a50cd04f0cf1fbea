import { basename, dirname, join, relative } from "node:path";
import { buildForNode, root } from "../scripts/build.mjs";

interface Replacement {
  module: string;
  /** Whoever else imports it gets the application's own. */
  importer: string;
  standIn: string;
}

/** Vantor's main program with another module in the place of one of its own. Answers its file name. */
export async function buildMainWith(
  out: string,
  title: string,
  { module, importer, standIn }: Replacement,
): Promise<string> {
  // Test files run side by side, and none may read what another one is writing.
  const name = `${title}-${process.pid}`;
  const specifier = `./${relative(dirname(importer), module).replace(/\.ts$/, "")}`;
  await buildForNode(out, ["main/main.ts"], {
    entryNames: name,
    chunkNames: `${name}-[name]-[hash]`,
    plugins: [
      {
        name: basename(standIn),
        setup({ onResolve }) {
          onResolve({ filter: /^\./ }, ({ path, importer: asking }) =>
            path === specifier && asking === join(root, importer)
              ? { path: join(root, standIn) }
              : null,
          );
        },
      },
    ],
  });
  return `${name}.mjs`;
}
