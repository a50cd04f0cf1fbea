import { createHash } from "node:crypto";
import { canonicalJson } from "../../../base/canonical-json";
import { mcpService } from "../../../common/mcp-services";
import { parseUrl } from "../../../common/url";
import type { McpConnectionRecord } from "../connection-record";
import type { McpToolDefinition } from "./tool-assessment";

export interface McpServerIdentity {
  identity: string;
  /** A service of the catalog, reached at its own address. */
  verified: boolean;
  /** One whose tools were looked through, so that their definitions can be relied on. */
  corpusVerified: boolean;
}

const REVIEWED_SERVICES = ["bitbucket", "gitlab", "linear"];

/** What a classification is bound to: another server behind the same connection is not trusted. */
export function mcpServerIdentity({
  transport,
  command,
  url,
  serviceId,
}: Pick<McpConnectionRecord, "transport" | "command" | "url" | "serviceId">): McpServerIdentity {
  const foreign = { verified: false, corpusVerified: false };
  if (transport === "stdio") {
    const hash = sha256((command ?? []).join("\0")).slice(0, 16);
    return { identity: `custom:stdio:${hash}`, ...foreign };
  }
  const origin = parseUrl(url ?? "")?.origin ?? "unknown";
  const service = mcpService(serviceId);
  if (!service) return { identity: `custom:http:${origin}`, ...foreign };
  const verified = origin.startsWith("https://") && origin === parseUrl(service.endpoint)?.origin;
  if (!verified) return { identity: `unverified:${service.id}:${origin}`, ...foreign };
  const corpusVerified = REVIEWED_SERVICES.includes(service.id);
  return { identity: `catalog:${service.id}:${origin}`, verified, corpusVerified };
}

const MAX_HASHED_DEPTH = 40;

/** Equal for equal definitions, in whatever order their members come. */
export function mcpDefinitionHash(definition: McpToolDefinition): string {
  const { name, description = null, inputSchema = null, annotations = null } = definition;
  return sha256(canonicalJson({ name, description, inputSchema, annotations }, MAX_HASHED_DEPTH));
}

export function mcpToolFingerprint(identity: string, definitionHash: string): string {
  return sha256(`${identity}\n${definitionHash}`);
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
