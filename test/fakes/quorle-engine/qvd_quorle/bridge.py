"""A small memory engine over SQLite that speaks the lines of the real one.

It reads the Markdown below `.md`, `.vantor` and `.cursor` of a workspace, and keeps its index in the
workspace's `.md/workspace_index.sqlite`. These variables make it misbehave:

  QUORLE_LOG       a file that gets every request line
  QUORLE_LEGACY    set: it is too old to know the method "library"
  QUORLE_KEEPS     set: it keeps what it has archived, also when the file is back
  QUORLE_CRASH_ON  an operation in the middle of which it dies, once it has done half of its work
  QUORLE_HANG_ON   an operation that it never answers
"""

import json
import os
import re
import sqlite3
import sys
import time
from datetime import datetime, timezone

TREES = (".md", ".vantor", ".cursor")
KINDS = {"handoff": "handoff", "plans": "plan", "blueprints": "blueprint", "rules": "rule"}
STATUSES = ("draft", "backlog", "in_queue", "in_progress", "done")
LEGACY = {"status": "counts", "search": "search", "recent": "recent", "get": "get"}


class Refused(Exception):
    pass


def time_text(seconds):
    return datetime.fromtimestamp(seconds, timezone.utc).isoformat().replace("+00:00", "Z")


def fail_halfway(operation):
    if os.environ.get("QUORLE_CRASH_ON") == operation:
        print("engine crashed on purpose", file=sys.stderr, flush=True)
        os._exit(3)


def read_document(root, path):
    """What stands in a Markdown file, and what its place says of it."""
    full = os.path.join(root, path)
    with open(full, encoding="utf-8", errors="replace") as file:
        body = file.read()
    folders = path.split("/")[1:-1]
    kind = KINDS.get(folders[0] if folders else "", "document")
    named = re.search(r"^project:\s*([\w.-]+)\s*$", body, re.M)
    inner = [folder for folder in folders[1:] if folder not in STATUSES]
    name = os.path.basename(path)[:-3]
    project = named.group(1) if named else inner[0] if inner else name if kind == "blueprint" else os.path.basename(root)
    heading = re.search(r"^#+\s*(.+)$", body, re.M)
    return (path, project, kind, heading.group(1) if heading else name, body, os.path.getmtime(full), "disk")


class Workspace:
    def __init__(self, root, creates=False):
        self.root = root
        path = os.path.join(root, ".md", "workspace_index.sqlite")
        if creates:
            os.makedirs(os.path.dirname(path), exist_ok=True)
        elif not os.path.exists(path):
            raise Refused("no local index")
        self.db = sqlite3.connect(path)
        self.db.row_factory = sqlite3.Row
        self.db.execute(
            "create table if not exists documents"
            " (path text primary key, project, kind, title, body, changed real, storage)"
        )
        self.db.execute("create table if not exists facts (name text primary key, value)")

    def rows(self, project="", condition="1", *values):
        sql = f"select * from documents where (? = '' or project = ?) and {condition} order by changed desc, path"
        return self.db.execute(sql, (project, project, *values)).fetchall()

    def hit(self, row):
        body = re.sub(r"(?s)\A---.*?\n---\n", "", row["body"])
        lines = [line.strip() for line in body.splitlines()]
        excerpt = next((line for line in lines if line and not line.startswith("#")), "")
        return {
            "path": row["path"],
            "project": row["project"],
            "kind": row["kind"],
            "title": row["title"],
            "excerpt": excerpt[:300],
            "updated_at": time_text(row["changed"]),
            "storage": row["storage"],
        }

    def last_indexed_at(self):
        row = self.db.execute("select value from facts where name = 'last_indexed_at'").fetchone()
        return row["value"] if row else ""

    def index(self, _params):
        known = {row["path"]: row for row in self.rows()}
        indexed = skipped = 0
        found = set()
        for tree in TREES:
            for folder, _folders, names in os.walk(os.path.join(self.root, tree)):
                for name in sorted(names):
                    if not name.lower().endswith(".md"):
                        continue
                    path = os.path.relpath(os.path.join(folder, name), self.root).replace(os.sep, "/")
                    found.add(path)
                    old = known.get(path)
                    if old and old["storage"] == "db_only" and "QUORLE_KEEPS" in os.environ:
                        continue
                    if old and old["storage"] == "disk" and old["changed"] == os.path.getmtime(os.path.join(folder, name)):
                        skipped += 1
                        continue
                    document = read_document(self.root, path)
                    self.db.execute("insert or replace into documents values (?, ?, ?, ?, ?, ?, ?)", document)
                    indexed += 1
                    fail_halfway("index")
        for path, row in known.items():
            if path not in found and row["storage"] == "disk":
                self.db.execute("delete from documents where path = ?", (path,))
        now = time_text(time.time())
        self.db.execute("insert or replace into facts values ('last_indexed_at', ?)", (now,))
        self.db.commit()
        return {
            "index": {"indexed": indexed, "skipped": skipped},
            "pending": {"total": indexed},
            "last_indexed_at": now,
        }

    def counts(self, _params):
        sql = "select kind, count(*) as n from documents group by kind order by kind"
        by_kind = [dict(row) for row in self.db.execute(sql)]
        return {
            "index_exists": True,
            "total": sum(row["n"] for row in by_kind),
            "by_kind": by_kind,
            "last_indexed_at": self.last_indexed_at(),
        }

    def search(self, params):
        words = params["query"].lower().split()
        hits = [
            self.hit(row)
            for row in self.rows(params.get("project", ""))
            if all(word in f"{row['title']}\n{row['body']}".lower() for word in words)
        ]
        return {"hits": hits[: params["limit"]]}

    def recent(self, params):
        since = time.time() - params["hours"] * 3600
        rows = self.rows(params.get("project", ""), "changed >= ?", since)
        return {"items": [self.hit(row) for row in rows[: params["limit"]]]}

    def find(self, params):
        path = params["path"].replace("\\", "/")
        rows = self.rows("", "path = ?", path)
        if not rows:
            raise Refused(f"document not found: {path}")
        if params.get("project") and rows[0]["project"] != params["project"]:
            raise Refused("document is outside the requested project")
        return rows[0]

    def get(self, params):
        row = self.find(params)
        return {"document": {**self.hit(row), "body": row["body"]}}

    def documents(self, params):
        return {"hits": [self.hit(row) for row in self.rows(params.get("project", ""))]}

    def projects(self, _params):
        names = sorted({row["project"] for row in self.rows()})
        return {"projects": [{"project": name} for name in names]}

    def prunable(self, params):
        kinds = params["kinds"]
        now = time.time()
        quiet = params["quiet_minutes"] * 60 if params.get("immediate") else params["older_than_hours"] * 3600
        synced = params.get("remote_synced_paths")
        paths = []
        for row in self.rows(params.get("project", ""), "storage = 'disk'"):
            full = os.path.join(self.root, row["path"])
            if row["kind"] not in kinds or not os.path.exists(full) or now - os.path.getmtime(full) < quiet:
                continue
            if row["kind"] == "plan" and "/done/" not in row["path"]:
                continue
            if row["kind"] == "handoff" and synced is not None and os.path.realpath(full) not in synced:
                continue
            paths.append(row["path"])
        return sorted(paths)

    def archive_preview(self, params):
        return {"archive": {"would_prune": self.prunable(params)}}

    def archive_execute(self, params):
        pruned = self.prunable(params)
        for path in pruned:
            # Kept before it is removed: dying in between loses nothing.
            self.db.execute("update documents set storage = 'db_only' where path = ?", (path,))
            self.db.commit()
            fail_halfway("archive_execute")
            os.remove(os.path.join(self.root, path))
        return {"archive": {"pruned": pruned}}

    def restore(self, params):
        row = self.find(params)
        full = os.path.join(self.root, row["path"])
        os.makedirs(os.path.dirname(full), exist_ok=True)
        with open(full, "w", encoding="utf-8") as file:
            file.write(row["body"])
        os.utime(full, (row["changed"], row["changed"]))
        changed = (os.path.getmtime(full), row["path"])
        self.db.execute("update documents set storage = 'disk', changed = ? where path = ?", changed)
        self.db.commit()
        return {"restore": {"path": row["path"]}}

    def relationships(self, params):
        asked = params["path"].lower()
        rows = self.rows(params.get("project", ""))
        related = [row for row in rows if row["path"].lower() != asked and asked.split("/")[-1] in row["body"].lower()]
        return {"relationships": [self.hit(row) for row in related[: params["limit"]]]}

    def graph(self, params):
        since = time.time() - params["hours"] * 3600
        rows = self.rows(params.get("project", ""), "changed >= ?", since)
        projects = sorted({row["project"] for row in rows})
        nodes = [{"id": f"project:{name}", "type": "project", "project": name, "title": name} for name in projects]
        nodes += [{**self.hit(row), "id": row["path"], "type": "document", "degree": 1} for row in rows]
        links = [
            {"source": f"project:{row['project']}", "target": row["path"], "type": "project", "weight": 1}
            for row in rows
        ]
        return {"graph": {"nodes": nodes, "links": links}}


OPERATIONS = (
    "index counts search recent get documents projects archive_preview archive_execute restore relationships graph"
).split()


def run(operation, params):
    if operation not in OPERATIONS:
        raise Refused(f"unknown operation: {operation}")
    if operation == os.environ.get("QUORLE_HANG_ON"):
        time.sleep(3600)
    try:
        workspace = Workspace(params["workspace_root"], creates=operation == "index")
    except Refused:
        if operation == "counts":
            return {"index_exists": False, "total": 0, "by_kind": [], "last_indexed_at": ""}
        raise
    try:
        return getattr(workspace, operation)(params)
    finally:
        workspace.db.close()


def answer(method, params):
    is_old = "QUORLE_LEGACY" in os.environ
    if method == "capabilities":
        return {"methods": sorted(LEGACY) if is_old else ["library"]}
    if method == "library" and not is_old:
        return run(params["operation"], params)
    if method in LEGACY:
        return run(LEGACY[method], params)
    raise Refused(f"unknown method: {method}")


def main():
    for line in sys.stdin:
        if "QUORLE_LOG" in os.environ:
            with open(os.environ["QUORLE_LOG"], "a", encoding="utf-8") as log:
                log.write(line)
        request = json.loads(line)
        reply = {"id": request["id"]}
        try:
            reply.update(ok=True, result=answer(request["method"], request["params"]))
        except Exception as error:
            reply.update(ok=False, error=str(error))
        print(json.dumps(reply), flush=True)


if __name__ == "__main__":
    main()
