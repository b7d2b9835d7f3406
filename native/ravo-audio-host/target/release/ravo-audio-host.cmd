@echo off
rem Runs the audio host on the project's own Node, or else on an installed one that is new enough.
setlocal
set "room=%~dp0..\.."
set "node=%room%\..\..\node_modules\node\bin\node.exe"
if not exist "%node%" set "node=node"
"%node%" -e "process.exit(parseInt(process.versions.node) < 24 ? 1 : 0)" 2>nul || (
  echo ravo-audio-host needs Node 24 or later: run npm install in the project. 1>&2
  exit /b 1
)
if not defined NODE_COMPILE_CACHE set "NODE_COMPILE_CACHE=%room%\..\..\node_modules\.cache\compiled"
if not defined RAVO_AUDIO_HOST_BUNDLES set "RAVO_AUDIO_HOST_BUNDLES=%room%\..\..\node_modules\.cache\ravo-audio-host"
"%node%" "%room%\src\main.ts" %*
