@echo off
rem Runs the encoder on the project's own Node, or else on an installed one that is new enough.
setlocal
set "room=%~dp0..\.."
set "node=%room%\..\..\node_modules\node\bin\node.exe"
if not exist "%node%" set "node=node"
"%node%" -e "process.exit(parseInt(process.versions.node) < 24 ? 1 : 0)" 2>nul || (
  echo {"ok":false,"code":"node_missing","message":"ravo-encode needs Node 24 or later: run npm install in the project."}
  exit /b 1
)
"%node%" "%room%\src\main.ts" %*
