// An MCP server that costs next to nothing: it answers the tool "small" with a word and "large" with 8 MiB.
// Its argument is how many milliseconds it takes to start.
#include <chrono>
#include <cstdlib>
#include <iostream>
#include <string>
#include <thread>

int main(int count, char** arguments) {
  if (count > 1) std::this_thread::sleep_for(std::chrono::milliseconds(std::atoi(arguments[1])));
  const std::string large(8 << 20, 'x');
  std::string line;
  while (std::getline(std::cin, line)) {
    const size_t id = line.find("\"id\":");
    if (id == std::string::npos) continue;
    const std::string number = line.substr(id + 5, line.find_first_of(",}", id) - id - 5);
    std::cout << R"({"jsonrpc":"2.0","id":)" << number << R"(,"result":)";
    if (line.find("\"initialize\"") != std::string::npos)
      std::cout << R"({"protocolVersion":"2024-11-05","capabilities":{"tools":{}},)"
                << R"("serverInfo":{"name":"s","version":"1"}})";
    else if (line.find("\"tools/list\"") != std::string::npos)
      std::cout << R"({"tools":[{"name":"small","inputSchema":{"type":"object"}}]})";
    else
      std::cout << R"({"content":[{"type":"text","text":")"
                << (line.find("\"large\"") != std::string::npos ? large : "yes") << "\"}]}";
    std::cout << "}" << std::endl;
  }
}
